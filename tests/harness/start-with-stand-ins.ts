// Runs the application with a network to stand-ins in the test's process. The first argument holds their addresses.
import { runApplication } from '../../desktop/scripts/run-application.ts';
import { networkToStandIns, type StandInAddresses } from '../../stand-ins/network/network-to-stand-ins.ts';

const [addresses] = process.argv.splice(2, 1);
await runApplication(async () => networkToStandIns(JSON.parse(addresses!) as StandInAddresses));
