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

const UNFORESEEN =
  'Something went wrong from which Tavrin cannot go on. Start it again, and it takes up its work where it stopped.';

/** What went wrong in the owner's words; the system's own say nothing about what to do. */
async function ownerSentence(error: unknown): Promise<string> {
  if (!(error instanceof Error)) return String(error);
  const isDiskTrouble = 'code' in error && DISK_TROUBLE.test(String(error.code));
  if (isDiskTrouble) return new DataFolderError(getAppConfig().userDataDir, error).message;
  // Not before it is needed, since every start loads this module first.
  const { isTechnicalError } = await import('./channel/isTechnicalError.ts');
  return isTechnicalError(error) ? UNFORESEEN : error.message;
}

/** Tells the owner why Tavrin can't start, after stopping what had started. */
export async function showFatalError(error: unknown): Promise<void> {
  log.error({ err: error }, 'Tavrin cannot go on');
  await runQuitCleanup();
  const text = await ownerSentence(error);
  // A start can fail before there is a desktop to say it on.
  await Promise.try(() => desktop.showErrorBox('Fatal Error', text)).catch(() =>
    process.stderr.write(`${text}\n`),
  );
}
