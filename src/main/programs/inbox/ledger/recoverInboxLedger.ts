import { releaseAllMailboxLeases } from './mailboxes.ts';
import { recoverExecutingReceipts } from './receipts.ts';
import { releaseAllTriageRows } from './triageRows.ts';

/** Once at start-up, before any sync or write, whatever the flags say. */
export function recoverInboxLedger(): void {
  releaseAllMailboxLeases();
  releaseAllTriageRows();
  recoverExecutingReceipts();
}
