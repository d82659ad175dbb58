import { Check, MessageCircleQuestionMark } from 'lucide-react';
import { summarizeResponse } from './summarizeResponse.ts';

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

export interface AnsweredPanel {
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
      <Check className="size-3.5! text-done-ink" />
      <span title={receipt} className="min-w-0 truncate text-ink-3">
        {receipt}
      </span>
    </p>
  );
}
