import { recordContractEvent, type ContractEvent } from '#main/oversight/index.ts';

/** Notes what was found before a run. Nothing is blocked because of it. */
export function recordEvent(event: Omit<ContractEvent, 'mode'>): void {
  recordContractEvent({ ...event, mode: 'log_only' });
}
