// The recovery status after reading a durable file. The main window shows it.

export interface JsonRecovery {
  readonly kind: 'none' | 'backup-restored' | 'missing' | 'defaulted-after-corruption' | 'newer';
  /** Whether the read changed the file on disk. */
  readonly performed: boolean;
  readonly source: string;
  readonly warning: string;
}

export const NO_RECOVERY: JsonRecovery = Object.freeze({
  kind: 'none',
  performed: false,
  source: 'primary',
  warning: '',
});
