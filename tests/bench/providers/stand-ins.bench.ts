// What ten conversations in real time cost each speech stand-in. The clients run in the same process and are counted too.
import { sleep } from '../../../desktop/src/shared/timers.ts';
import { converse } from '../../../stand-ins/speech/client/client.ts';
import { CHUNK_MS } from '../../../stand-ins/speech/client/dialogues.ts';
import { speechServices } from '../../../stand-ins/speech/client/services.ts';
import { saleScript } from '../../../stand-ins/speech/script.ts';
import { mandarinSpeech } from '../../fixtures/speech/mandarin.ts';
import { report } from '../figures.ts';

const CONVERSATIONS = 10;
const LIMIT_PERCENT = 25;
const texts = saleScript()
  .sentences.slice(0, 3)
  .map(({ translation }) => translation);
const input = { speech: mandarinSpeech(), pace: () => sleep(CHUNK_MS), texts, tempo: 1.3 };

for (const service of Object.values(speechServices)) {
  const server = await service.start({});
  // Both clocks start once the server is up, so its start isn't counted.
  const [startedAt, usedBefore] = [performance.now(), process.cpuUsage()];
  // The dialogue is made anew for each conversation, while the input is shared by all ten.
  const talk = () => converse(server.url, service.dialogue(input), { ca: server.certificate.cert }).ended;
  const endings = await Promise.all(Array.from({ length: CONVERSATIONS }, talk));
  const { user, system } = process.cpuUsage(usedBefore);
  // cpuUsage counts microseconds, so dividing by 1000 gives ms. 1,500,000 µs used within 10,000 ms
  // come to 15%.
  const percent = (100 * (user + system)) / 1000 / (performance.now() - startedAt);
  // The figure is already taken, so closing costs it nothing. Closing before the check means that
  // a broken conversation leaves no server open.
  await server.close();
  if (endings.some(({ code }) => code !== 1000)) throw new Error(`A conversation with ${service.title} broke off.`);
  report(`${service.title}, ${CONVERSATIONS} conversations (limit ${LIMIT_PERCENT})`, percent, '% of one core');
  // Setting the exit code instead of throwing lets the remaining services be measured too. Exactly
  // 25 already fails.
  if (percent >= LIMIT_PERCENT) process.exitCode = 1;
}
