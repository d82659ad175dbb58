import { existsSync } from 'node:fs';
import path from 'node:path';
import { getAppConfig } from '#main/config/index.ts';
import { desktop } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('diagnostics');

/** Shows the owner the log file, or its folder while there is none, and answers where the folder is. */
export async function revealLogsFolder(): Promise<{ logsDir: string }> {
  const { logsDir } = getAppConfig();
  const logFile = path.join(logsDir, 'app.log');
  try {
    await (existsSync(logFile) ? desktop.showItemInFolder(logFile) : desktop.openPath(logsDir));
  } catch (err) {
    log.warn({ err }, 'The logs folder could not be shown');
  }
  return { logsDir };
}
