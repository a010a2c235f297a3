// The reply of a member that asks the seller where to save a file.

export type SavedFile<More = object> =
  | { readonly canceled: true }
  | ({ readonly canceled: false; readonly filePath: string } & More);
