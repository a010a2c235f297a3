// What a start and a stop are told by the features that are not built yet: nothing is busy, and nothing is kept.
import { NOT_BUILT } from './requests.ts';

const notBuilt = () => Promise.reject(new Error(NOT_BUILT));

export const unbuiltPublicChat = { start: notBuilt };
