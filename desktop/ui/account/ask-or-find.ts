// For a request without an id of its own, which must not be repeated blindly when its answer was lost.

/** After a failure, `find` looks whether the request was carried out all the same. What it finds counts as the answer. */
export async function askOrFind<Reply>(
  ask: () => Promise<Reply>,
  find: () => Promise<Reply | undefined>,
): Promise<Reply> {
  try {
    return await ask();
  } catch (error) {
    const found = await find().catch(() => undefined);
    if (found === undefined) throw error;
    return found;
  }
}
