// `npm run stand-ins:talk`: holds a conversation with each stand-in and prints it. With keys in the environment, it holds
// another one with the real services as well, and tells what they do otherwise.
import { errorMessage } from '../../../desktop/src/shared/errors.ts';
import { talkWithStandIns } from './demonstration.ts';
import { readAccess } from './real/access.ts';
import { compareWithReal } from './real/comparison.ts';

try {
  const providers = readAccess(process.env);
  const inOrder = await (providers.length > 0 ? compareWithReal(providers) : talkWithStandIns());
  process.exitCode = inOrder ? 0 : 1;
} catch (error) {
  console.error(errorMessage(error));
  process.exitCode = 1;
}
