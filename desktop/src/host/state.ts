// The settings record with the rules of the files and logs around it, under one name.
export { readJsonWithBackup, writeJsonAtomic } from '../base/durable-json.ts';
export { redactForLog } from '../base/redaction.ts';
export { containsForbiddenSecretFields, SECRET_FIELD_PATTERN } from '../base/secret-fields.ts';
export { validateProxyBaseUrl } from './proxy-address.ts';
export { DEFAULT_SETTINGS, sanitizeSettings } from './settings-record.ts';
