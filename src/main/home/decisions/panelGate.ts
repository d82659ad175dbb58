/** What a panel that waits for the owner says and offers, as a card. */
import {
  approvalArgAt,
  buildApprovalPresentation,
  declineLabelOf,
  formatFriendlyDate,
  questionOf,
  valueInWords,
  type ApprovalFact,
  type KnownOfCall,
} from '#shared/approval/index.ts';
import type { DecisionAction, DecisionCard, DecisionResolver } from '#shared/feed/index.ts';
import { remedyOf, type HoldCause } from '#shared/heldWork.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import type { PendingInput } from '#shared/schemas/pendingInput.ts';
import { oneLine } from '#shared/oneLine.ts';

const MAX_LINE_ITEMS = 4;
const MAX_REQUEST_CHARS = 1500;
const MAX_OPTIONS = 3;

/**
 * Drops whatever is falsy, so that callers can pass `condition && text` and get no empty line or
 * stray separator.
 */
const joined = (separator: string, ...parts: unknown[]) => parts.filter(Boolean).join(separator);
/**
 * False for zero, which `joined` then leaves out.
 */
const moreLines = (count: number) => count > 0 && `+${count} more line${count === 1 ? '' : 's'}`;

/** On a line each, so that a line break in a stranger's text cannot pass for another fact. */
function describeFacts(
  args: Record<string, unknown>,
  facts: readonly ApprovalFact[],
  { names }: KnownOfCall = {},
) {
  const lines = facts.map(({ label, path, text, before }) => {
    // The wording of the presentation goes first; without one, the value is read from the call's
    // arguments at the path of the fact.
    const value = oneLine(text ?? valueInWords(approvalArgAt(args, path ?? []), names));
    return joined(' ', label && `${label}:`, before && `${oneLine(before)} →`, value);
  });
  const shown: string[] = [];
  let left = MAX_REQUEST_CHARS;
  // Lines of 1000, 800 and 20 characters: the first is shown whole and leaves 499, the second is
  // cut there and marked with “…”, the third is counted as “+1 more line”. The extra one in the
  // sum is the line break.
  for (const line of lines) {
    if (left <= 0) break;
    shown.push(line.length > left ? `${line.slice(0, left).toWellFormed()}…` : line);
    left -= line.length + 1;
  }
  const more = moreLines(lines.length - shown.length);
  // Measured on the full lines, so that a cut or a dropped line makes this false.
  return { text: joined('\n', ...shown, more), isWhole: lines.join('\n').length <= MAX_REQUEST_CHARS };
}

/** `isWhole`: the text shows enough of the call for the owner to approve it there. Null without a tool's name. */
function describeToolApproval(props: Record<string, unknown>) {
  const toolName = textOf(props.toolName);
  if (!toolName) return null;
  const args = isRecord(props.args) ? props.args : {};
  const connectionName = textOf(props.connectionName);
  const integrationId = textOf(props.integrationId);
  const known: KnownOfCall | undefined = isRecord(props.known) ? props.known : undefined;
  const card = buildApprovalPresentation({
    toolName,
    args,
    ...(connectionName && { connectionName }),
    ...(integrationId && { integrationId }),
    ...(known && { known }),
  });
  const reason = textOf(props.reason);
  const why = reason && `Why: ${reason}`;
  if (card.kind === 'financial') {
    // The defaults stand in for a name or a currency that is undefined.
    const {
      counterpartyLabel,
      counterpartyName = 'Unspecified',
      amount,
      currency = 'USD',
      date,
      paymentMethod,
      account,
      lines,
    } = card.financial;
    const money = (sum: number) => sum.toLocaleString('en-US', { style: 'currency', currency });
    const items = lines
      .slice(0, MAX_LINE_ITEMS)
      .map((line) => joined(' — ', `• ${line.description}`, line.amount !== undefined && money(line.amount)));
    // Sums are tested against undefined, so an amount of zero is shown as well. With six line
    // items, four are listed, “+2 more lines” follows, and the owner has to open the panel to
    // approve.
    return {
      title: joined(
        ' · ',
        `${card.financial.title}: ${counterpartyName}`,
        amount !== undefined && money(amount),
      ),
      what: joined(
        '\n',
        `${counterpartyLabel}: ${counterpartyName}`,
        joined(' · ', date && formatFriendlyDate(date), paymentMethod, account),
        ...items,
        moreLines(lines.length - items.length),
        card.consequence,
        why,
      ),
      isWhole: lines.length <= MAX_LINE_ITEMS,
    };
  }
  const request = describeFacts(args, card.facts, known);
  // What an agent types may be a secret: the presentation keeps that out.
  const isBrowser = card.kind === 'browser';
  // What changes in a document stands only beside the document.
  const isToldHere = !isBrowser && toolName !== 'edit';
  // `isWhole` decides about the buttons in `panelGate`: it takes a text that fits and a call that
  // can be judged from text alone.
  return {
    title:
      card.kind === 'vendor'
        ? `${card.title}: ${card.vendorName}`
        : card.kind === 'document'
          ? `Create document: ${card.document.name}`
          : questionOf(card),
    // Of a message, who gets it and what it says tell more than that it will leave.
    what: joined('\n', !isBrowser && request.text, card.consequence, why),
    isWhole: request.isWhole && isToldHere,
  };
}

export type PanelGate = Pick<DecisionCard, 'kind' | 'lifecycle' | 'title' | 'what' | 'actions' | 'panel'>;

/** `answering` carries an answer to whoever waits for it. An empty one is for the owner to give on the panel. */
export function panelGate(panel: PendingInput, answering: (answer: string) => DecisionResolver): PanelGate {
  // Turns a waiting panel into the parts of a card that depend on it. A tool approval that names
  // its tool gets its own text and buttons; any other panel falls through to the plain question at
  // the end.
  const { panelType, props } = panel;
  const action = (
    id: string,
    label: string,
    answer?: object,
    tone: DecisionAction['tone'] = 'ghost',
  ): DecisionAction => ({ id, label, tone, resolves: answering(answer ? JSON.stringify(answer) : '') });
  const gate = { kind: 'question', lifecycle: 'awaiting_input', panel } as const;
  const open = [action('answer', 'Answer', undefined, 'primary')];
  const approval = panelType === 'tool_approval' ? describeToolApproval(props) : null;
  if (approval) {
    // The answers travel as JSON text. They are offered on the card only if it shows the whole
    // call; otherwise the one button “Answer” leads to the panel.
    const choices = [
      action('approve', 'Approve', { action: 'approve' }, 'primary'),
      action('reject', declineLabelOf(props), { _cancelled: true }),
    ];
    // The cause comes from the panel's props and is cast, not checked. Without a remedy for it
    // there is no extra button; with one, it stands beside either set of choices.
    const remedy = remedyOf({ cause: props.hinderedBy as HoldCause });
    const mending: DecisionAction[] = remedy
      ? [
          {
            id: 'mend',
            label: remedy.label,
            tone: 'ghost',
            resolves: { via: 'navigate', href: remedy.href },
          },
        ]
      : [];
    return {
      ...gate,
      title: approval.title,
      what: approval.what,
      actions: [...(approval.isWhole ? choices : open), ...mending],
    };
  }
  const credential = panelType === 'credential_egress_approval' && textOf(props.credentialName);
  // The first text found is the title. The line about a credential is for a panel that brings no
  // wording of its own.
  const question =
    textOf(props.question) ??
    textOf(props.title) ??
    textOf(props.message) ??
    (credential ? `May “${credential}” be sent to a new place?` : undefined);
  // Entries without text are dropped, and the place in the remaining list numbers the buttons.
  const options =
    panelType === 'ask_user' && Array.isArray(props.options)
      ? props.options.flatMap((option) => textOf(option) ?? [])
      : [];
  const choices = options.map((option, place) => action(`option-${place}`, option, { answer: option }));
  // Up to three options become buttons. With four, or with none, “Answer” opens the panel instead,
  // so that no option is silently left out. An empty text turns into null.
  return {
    ...gate,
    title: question ?? 'A question for you',
    what: joined('\n', question, textOf(props.context)) || null,
    actions: choices.length > 0 && choices.length <= MAX_OPTIONS ? choices : open,
  };
}
