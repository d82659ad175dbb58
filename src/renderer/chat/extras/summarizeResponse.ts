import { isRecord } from '#shared/isRecord.ts';

const MAX_CHARS = 60;

const ACTIONS = new Map<unknown, string>([
  ['approve', 'Approved'],
  ['reject', 'Rejected'],
  ['accept', 'Accepted'],
]);

/** The owner's answer to a panel in one line. Of several things in it, the first that counts decides. */
export function summarizeResponse(_panelType: string, response: unknown): string {
  if (!isRecord(response)) return 'Responded';
  const { _cancelled, confirmed, action, answer, selected } = response;
  if (_cancelled) return 'Cancelled';
  if (confirmed) return 'Confirmed';
  const acted = ACTIONS.get(action);
  if (acted) return acted;
  if (typeof answer === 'string') {
    return answer.length <= MAX_CHARS ? answer : `${answer.slice(0, MAX_CHARS - 3)}...`;
  }
  if (Array.isArray(selected)) return `Selected ${selected.length} item${selected.length === 1 ? '' : 's'}`;
  return 'Responded';
}
