// What the text stand-in asks of each model that it serves.
import type { PlainRecord } from '../../desktop/src/shared/values.ts';

export interface ChatRequest {
  readonly messages: readonly { readonly role: string; readonly content: string }[];
  /** The whole body, for the options that differ from model to model. */
  readonly body: PlainRecord;
}

/** Returns the assistant's content. What it throws is answered with status 400. */
export type TextModel = (request: ChatRequest) => string;
