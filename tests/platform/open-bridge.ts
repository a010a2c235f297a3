// A bridge script that hands the page the whole channel, so that a test can make any request.
import type { BridgeChannel } from '../../desktop/src/shared/bridge/bridge-channel.ts';

export const name = 'host';

export const members = ({ request, listen }: BridgeChannel): BridgeChannel => ({ request, listen });
