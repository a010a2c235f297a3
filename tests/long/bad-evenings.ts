// Everything that can go wrong in a sale, each once in the real application, as the seller sees it.
// By hand: `npm run long -- bad-evenings [PATTERN]`; with `TINGFAN_PICTURES` set, each walk leaves its pictures there.
import { spawnSync } from 'node:child_process';
import { inRepository } from '../../desktop/scripts/repository.ts';

const [pattern] = process.argv.slice(2);
const runner = [process.execPath, '--test', '--test-reporter=spec', '--test-concurrency=2'];
if (pattern) runner.push(`--test-name-pattern=${pattern}`);
// In a mount namespace of their own, the walks may mount a small file system and fill it, also without being root.
const namespace = ['--user', '--map-root-user', '--mount'];
const walks = inRepository('tests/bad-evenings/*.walk.ts');
process.exitCode = spawnSync('unshare', [...namespace, ...runner, walks], { stdio: 'inherit' }).status ?? 1;
