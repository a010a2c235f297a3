// The fields that each request may carry. The real service may refuse any other, so the stand-in does.
import { isPlainRecord } from '../../desktop/src/shared/values.ts';

const proof = 'challenge_id verification_code';
const agreements = 'agreements.kind agreements.version agreements.document_sha256 agreements.accepted';
const order = 'payment_provider payment_scene agreement_version client_request_id';
const usage = 'sequence usage.audio_input_token usage.text_output_token usage.audio_output_token';

/** A dot leads into a record or the rows of a list. A request that is missing here has no fields. */
const REQUEST_FIELDS: Readonly<Record<string, string>> = {
  'POST auth/login': 'identifier password',
  'POST auth/register': `phone password ${proof} ${agreements}`,
  'POST auth/password-reset': `target channel ${proof} new_password`,
  'POST verifications/request': 'target channel purpose',
  'POST account/email': `email ${proof} current_password`,
  'POST account/cancel': `confirmed password channel ${proof}`,
  'POST account/agreements': agreements,
  'POST account/consents': 'consent_type granted text_version',
  'PATCH notification-preferences': 'expiry_sms_enabled expiry_email_enabled',
  'POST tickets': 'category body related_order_id',
  'POST tickets/:id/messages': 'body',
  'POST support-reports': 'client_request_id report',
  'POST translation-sessions': 'model target_language',
  'POST translation-sessions/:id/end': 'reason',
  'POST translation-sessions/retire': 'request_id',
  'POST platform-sessions': `request_id provider route_id target_language output_mode voice source_language speech_rate
    silence_duration_ms expected_price_id expected_policy_revision`,
  'POST platform-sessions/:id/heartbeat': usage,
  'POST platform-sessions/:id/stop': usage,
  'POST platform-sessions/retire': 'request_id',
  'POST orders': `plan_code agreement_accepted ${order}`,
  'POST refunds/preview': 'order_id reason_code',
  'POST refunds': 'order_id reason_code',
  'POST compliance/auto-renew': 'action plan_code contract_id',
  'POST wallet/orders': `amount_micro ${order}`,
  'POST wallet/refunds/preview': 'order_id amount_micro',
  'POST wallet/refunds': 'order_id amount_micro client_request_id',
};

export function hasOnlyKnownFields(route: string, body: unknown): boolean {
  const known = new Set(REQUEST_FIELDS[route]?.split(/\s+/));

  function isKnown(value: unknown, path: string): boolean {
    if (known.has(path)) return true;
    if (Array.isArray(value)) return value.every((row) => isPlainRecord(row) && isKnown(row, path));
    const prefix = path && `${path}.`;
    return isPlainRecord(value) && Object.entries(value).every(([key, field]) => isKnown(field, prefix + key));
  }
  return isKnown(body, '');
}
