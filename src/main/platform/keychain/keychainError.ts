import { WINDOWS_RUNTIME } from './windowsRuntime.js';

export type KeychainErrorCode =
  /** No keychain runs on this computer. */
  | 'missing'
  /** There is one, but it gave nothing out: locked, refused, or its entry cannot be read. */
  | 'locked'
  /** What speaks with the keychain cannot run on this computer. */
  | 'unloadable'
  /** The text was encrypted with another key or changed since. */
  | 'undecryptable';

const sentences: Record<KeychainErrorCode, string> = {
  unloadable: `Tavrin's way to your system's keychain cannot run on this computer, so nothing secret can be stored. ${
    process.platform === 'win32' ? WINDOWS_RUNTIME : 'Update the system'
  }, then start Tavrin again.`,
  missing:
    'No keychain answers on this computer, so nothing secret can be stored. On Linux, install GNOME Keyring or KWallet, then start Tavrin again.',
  locked:
    "Your system's keychain is locked or refused Tavrin, so nothing secret can be stored. Unlock it, then start Tavrin again.",
  undecryptable: "This secret was encrypted with another computer's keychain or was damaged. Enter it again.",
};

/** Its message is written for the owner. */
export class KeychainError extends Error {
  override readonly name = 'KeychainError';
  readonly code: KeychainErrorCode;

  constructor(code: KeychainErrorCode, options?: ErrorOptions) {
    super(sentences[code], options);
    this.code = code;
  }
}
