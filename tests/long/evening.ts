// `npm run long -- evening [keyboard|mouse]`: every walk of `tests/evening` with those hands, by default the keyboard alone.
import { spawnSync } from 'node:child_process';
import { inRepository } from '../../desktop/scripts/repository.ts';

const [hands = 'keyboard'] = process.argv.slice(2);
const command = [inRepository('desktop/scripts/test.ts'), 'tests/evening/*.test.ts'];
const env = { ...process.env, TINGFAN_HANDS: hands };
process.exitCode = spawnSync(process.execPath, command, { env, stdio: 'inherit' }).status ?? 1;
