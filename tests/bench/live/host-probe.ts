// Loaded into the host's process before the application. It answers a benchmark's questions, and does nothing between them.
import { createServer } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { memoryInUse } from '../../../desktop/src/base/testing/memory-in-use.ts';
import { longestStallMs } from '../stalls.ts';

const answers = {
  memoryInUse: async () => memoryInUse(),
  longestStallMs: (duringMs: number) => longestStallMs(() => sleep(duringMs)),
};

export type HostAnswers = typeof answers;

// The processes that the host starts must not load it again.
delete process.env.NODE_OPTIONS;

createServer((request, response) => {
  const [, question, value] = request.url!.split('/');
  void answers[question as keyof HostAnswers](Number(value)).then((answer) => response.end(JSON.stringify(answer)));
})
  .listen(process.env.HOST_PROBE_SOCKET)
  .unref();
