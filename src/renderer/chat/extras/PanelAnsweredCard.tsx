import { Check, MessageCircleQuestionMark } from 'lucide-react';
import { isRecord } from '#shared/isRecord.ts';

const labels = new Map([
  ['ask_user', 'Question'],
  ['form', 'Form'],
  ['rich_form', 'Form'],
  ['multi_select', 'Choice'],
  ['confirmation', 'Confirmation'],
  ['tool_approval', 'Approval'],
  ['credential_egress_approval', 'Sign-in approval'],
  ['request_review', 'Review'],
]);

interface AnsweredPanel {
  panelType: string;
  /** What the owner answered. */
  response: unknown;
}

/** What is left of a panel once the owner has answered it. */
export function PanelAnsweredCard({ panel: { panelType, response } }: { panel: AnsweredPanel }) {
  const receipt = summarizeResponse(panelType, response);
  return (
    <p className="flex min-h-6 items-center gap-2 text-ui text-ink-2">
      <MessageCircleQuestionMark className="size-3.5!" />
      {labels.get(panelType) ?? panelType}
      {!isOpen(response) && <Check className="size-3.5! text-done-ink" />}
      <span title={receipt} className="min-w-0 truncate text-ink-3">
        {receipt}
      </span>
    </p>
  );
}

/** Work that nobody has watched asks in vain. */
const isOpen = (response: unknown): boolean => isRecord(response) && response.reason === 'unattended';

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
  if (isOpen(response)) return 'Nobody was there to answer';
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
