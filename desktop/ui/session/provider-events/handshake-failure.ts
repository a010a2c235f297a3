// The error of a connection that never became ready. A start that meets it goes on and reconnects in the background.
import { SAFE_ERROR_CODE } from './provider-error.ts';

/**
 * A failure in the first phase gets a readable message from normalizeHandshakeFailure; one in the
 * second passes through it unchanged.
 */
export type HandshakePhase = 'initial-handshake' | 'replacement-handshake';

const REASON_TEXTS = {
  'provider-rejected': '拒绝会话',
  timeout: '等待超时',
  transport: '连接失败',
  'session-config': '未能完成会话配置',
  'protocol-boundary': '未确认必要的语音边界',
  'socket-closed': '完成前连接已关闭',
};

/**
 * Taken from the keys of the table, so a new reason is added there, and its phrase comes with it.
 */
export type HandshakeFailureReason = keyof typeof REASON_TEXTS;

/** Every other close reason counts as "transport". */
const REASON_OF_CLOSE: ReadonlyMap<string, HandshakeFailureReason> = new Map([
  ['provider_rejected', 'provider-rejected'],
  ['handshake_timeout', 'timeout'],
  ['session_update_failed', 'session-config'],
  ['server_vad_unconfirmed', 'protocol-boundary'],
  ['socket_closed_before_ready', 'socket-closed'],
]);

export class ProviderHandshakeFailure extends Error {
  override readonly name = 'ProviderHandshakeFailure';
  readonly kind = 'provider';
  readonly phase: HandshakePhase;
  readonly reason: HandshakeFailureReason;
  readonly providerErrorCode: string | null;
  /**
   * Field initialisers run once super() has returned, so this copies the finished message. A later
   * change to message does not reach it.
   */
  readonly safeMessage = this.message;

  constructor(
    phase: HandshakePhase,
    providerLabel: string,
    providerErrorCode?: string,
    reason: HandshakeFailureReason = 'provider-rejected',
  ) {
    const given = providerErrorCode?.trim() ?? '';
    // Only a rejection keeps a code, and only one that fits the pattern as a whole: " E_1 " is
    // trimmed and kept as "E_1", while "no code" has a space inside and becomes null, as does an
    // absent code.
    const code = reason === 'provider-rejected' && SAFE_ERROR_CODE.test(given) ? given : null;
    const phaseText = phase === 'initial-handshake' ? '启动握手' : '替换握手';
    super(`${providerLabel}真实接口在${phaseText}阶段${REASON_TEXTS[reason]}${code ? `（错误码 ${code}）` : ''}`);
    this.phase = phase;
    this.reason = reason;
    this.providerErrorCode = code;
  }
}

export interface HandshakeEnd {
  readonly phase: HandshakePhase;
  readonly providerLabel: string;
  readonly stopping: boolean;
  readonly closeReason: string;
}

/**
 * Hands back the very same error object while stopping, for a replacement, or when it is already a
 * failure of the first handshake. Otherwise the new error carries nothing of the old one's
 * message.
 */
export function normalizeHandshakeFailure(
  error: Error,
  { phase, providerLabel, stopping, closeReason }: HandshakeEnd,
): { readonly normalizedFailure: Error } {
  const isNormal = error instanceof ProviderHandshakeFailure && error.phase === 'initial-handshake';
  if (stopping || phase === 'replacement-handshake' || isNormal) return { normalizedFailure: error };
  const reason = REASON_OF_CLOSE.get(closeReason) ?? 'transport';
  // No code is passed on, so providerErrorCode is null here even when the reason is
  // "provider-rejected".
  return { normalizedFailure: new ProviderHandshakeFailure(phase, providerLabel, undefined, reason) };
}
