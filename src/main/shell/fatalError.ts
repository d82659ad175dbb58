import { DataFolderError, getAppConfig } from '#main/config/index.ts';
import { desktop } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import { runQuitCleanup } from './quit.ts';

const log = createLogger('start-up');

/** The database could not be opened. The message is written for the owner. */
export class DatabaseStartError extends Error {
  override readonly name = 'DatabaseStartError';

  constructor(cause: unknown) {
    super(`Could not open database: ${cause instanceof Error ? cause.message : String(cause)}`, { cause });
  }
}

/** Codes of the system and the database for a disk that is full or may not be written. */
const DISK_TROUBLE = /^(EACCES|EDQUOT|EIO|ENOSPC|EPERM|EROFS|SQLITE_(CANTOPEN|FULL|IOERR|PERM|READONLY).*)$/;

/** What went wrong in the owner's words; the system's own say nothing about what to do. */
function ownerSentence(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const isDiskTrouble = 'code' in error && DISK_TROUBLE.test(String(error.code));
  return isDiskTrouble ? new DataFolderError(getAppConfig().userDataDir, error).message : error.message;
}

/** Tells the owner why Tavrin can't start, after stopping what had started. */
export async function showFatalError(error: unknown): Promise<void> {
  log.error({ err: error }, 'Tavrin cannot go on');
  await runQuitCleanup();
  const text = ownerSentence(error);
  // A start can fail before there is a desktop to say it on.
  await Promise.try(() => desktop.showErrorBox('Fatal Error', text)).catch(() =>
    process.stderr.write(`${text}\n`),
  );
}
