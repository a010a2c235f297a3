// Jobs that run one after another.

/** Each call adds a job and gives the end of that job. */
export function createQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return (job: () => unknown) => (last = last.then(job));
}
