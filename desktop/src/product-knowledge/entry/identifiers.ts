// The forms of the ids that the product store and its import files share.
import { compactUuid } from '../../shared/identifiers.ts';

export const PRODUCT_ID = /^product_[a-z0-9][a-z0-9_-]{5,79}$/;
export const BATCH_ID = /^product_import_[0-9a-f]{32}$/;
export const OPERATOR_ID = /^[A-Za-z0-9][\w.-]{1,63}$/;
export const SOURCE_ID = /^[A-Za-z0-9][\w.:/-]{1,159}$/;
export const SOURCE_SYSTEM = /^[a-z0-9][a-z0-9._-]{1,79}$/;

export const newProductId = () => `product_${compactUuid()}`;
export const newBatchId = () => `product_import_${compactUuid()}`;
