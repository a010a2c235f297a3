// How a feature asks the seller for a file. Types only: the host hands it the dialogs, which open over the main window.

export interface FileRequest {
  readonly title: string;
  readonly filters: readonly { readonly name: string; readonly extensions: readonly string[] }[];
}

export interface SaveRequest extends FileRequest {
  /** The name to propose in the documents folder. A function is given today's UTC date as YYYY-MM-DD. */
  readonly fileName: string | ((utcDate: string) => string);
}

/** Both return the chosen path, or undefined when the seller cancels or chooses nothing. */
export interface FileDialogs {
  chooseFileToOpen(request: FileRequest): Promise<string | undefined>;
  chooseFileToSave(request: SaveRequest): Promise<string | undefined>;
}
