import { existsSync } from 'node:fs';
import path from 'node:path';

// Plain JavaScript: the start script asks here on Node versions that cannot read types.

/** What a clean Windows lacks, as a request to the person at the keyboard. */
export const WINDOWS_RUNTIME =
  'Install the "Microsoft Visual C++ Redistributable" (winget install Microsoft.VCRedist.2015+.x64)';

/** Whether programs find the library there that Tavrin's ways to the keychain and to pictures are built on. */
export function hasWindowsRuntime(env = process.env, exists = existsSync) {
  return exists(path.win32.join(env.SystemRoot ?? 'C:\\Windows', 'System32', 'vcruntime140.dll'));
}
