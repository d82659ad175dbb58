import { contractLedger, type ContractEvent } from '#main/contracts/observers.ts';
import { isProvided } from '#main/contracts/service.ts';

/** Notes what was found before a run. Nothing is blocked because of it. */
export function recordEvent(event: Omit<ContractEvent, 'mode'>): void {
  if (isProvided(contractLedger)) contractLedger.recordContractEvent({ ...event, mode: 'log_only' });
}
