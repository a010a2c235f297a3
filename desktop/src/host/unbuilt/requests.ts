// Handlers for bridge requests whose feature is not built yet. After the usual checks they report that it is missing.
import type { BridgeMember } from '../../shared/bridge/bridge-sides.ts';
import { recordOf } from '../../shared/values.ts';

export const NOT_BUILT = '此版本尚未提供该功能';

export const unbuilt = <Member extends BridgeMember>(...members: Member[]) =>
  recordOf(members, () => (): never => {
    throw new Error(NOT_BUILT);
  });
