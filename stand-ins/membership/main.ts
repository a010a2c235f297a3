// Runs the stand-in by itself, where an unpackaged build looks for it. MEMBERSHIP_STAND_IN_FILE keeps its state.
import { buildConfig } from '../../desktop/src/base/build-config.ts';
import { startMembershipService } from './server.ts';
import { DEMO_ACCOUNT } from './state.ts';

const { url } = await startMembershipService({
  port: Number(new URL(buildConfig.developmentMembershipUrl).port),
  file: process.env.MEMBERSHIP_STAND_IN_FILE,
});
console.log(`The membership stand-in listens at ${url}; its demo account is ${DEMO_ACCOUNT.phone}.`);
