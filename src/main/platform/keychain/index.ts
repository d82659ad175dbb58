export { KeychainError } from './keychainError.ts';
export { openKeychain, type OpenKeychain } from './openKeychain.ts';
export { decryptText, encryptText, KEY_BYTES } from './secretBox.ts';
