/*
 * Shows the outcome of a rehearsal: the answer as Markdown, then a card for each act that was held
 * back. Each act goes through the same presentation as an approval request, and is then adapted so
 * that the answer isn't repeated and a document reads as a document.
 */
import { MarkdownContent } from '#renderer/chat/markdown/MarkdownContent.tsx';
import { ApprovalFacts } from '#renderer/chat/panels/approval/ApprovalRequestFields.tsx';
import { approvalArgAt, buildApprovalPresentation, type ApprovalFact } from '#shared/approval/index.ts';
import type { OutputJudgeVerdict } from '#shared/schemas/outputJudgeVerdict.ts';
import type { OutputPreview, RehearsedAct } from '#shared/schemas/planView.ts';

type Rehearsed = Extract<OutputPreview, { kind: 'rehearsed' }>;

interface RehearsedResultProps {
  result: Rehearsed;
  verdict: OutputJudgeVerdict | undefined;
}

/** What the owner decides about: the first real result, with what was held back while it was tried. */
export function RehearsedResult({ result: { text, acts }, verdict }: RehearsedResultProps) {
  // No verdict yet is treated like a satisfied one: no warning is shown.
  const missing = verdict && verdict.verdict !== 'satisfies' ? verdict.missingSignals : [];
  return (
    <div className="grid grid-cols-1 gap-3 p-4">
      <div>
        <h2 className="text-title">This is what you'll get</h2>
        <p className="text-ui text-ink-2">Made just now from your real data. Nothing was sent or changed.</p>
      </div>
      {missing.length > 0 && (
        <p className="border-l-2 border-needs pl-2.5 text-ui">It may lack something: {missing.join('; ')}.</p>
      )}
      {text && <MarkdownContent content={text} className="rounded-3 border border-line-2 p-4" />}
      {acts.length > 0 && <p className="text-ui text-ink-2">Held back in this test, and done in each run:</p>}
      {acts.map((act, at) => (
        // eslint-disable-next-line react/no-array-index-key -- a rehearsal that has ended never changes
        <HeldBackAct key={at} act={act} text={text} />
      ))}
    </div>
  );
}

/**
 * Blanks at either end don't count, and a value that is no string never matches.
 */
const isSameText = (value: unknown, text: string) =>
  typeof value === 'string' && value.trim() === text.trim();

function HeldBackAct({ act, text }: { act: RehearsedAct; text: string }) {
  const card = buildApprovalPresentation(act);
  const valueOf = ({ path }: ApprovalFact) => path && approvalArgAt(act.args, path);
  // In a document card, the fact with an empty label holds the body. It is left out of the list of
  // facts and rendered as Markdown below it.
  const isDocument = (fact: ApprovalFact) => card.kind === 'document' && fact.label === '';
  // The check for `text` keeps an empty argument from being called "As above" when there is no
  // answer above.
  const facts = card.facts
    .filter((fact) => !isDocument(fact))
    .map((fact) => (text && isSameText(valueOf(fact), text) ? { label: 'Text', text: 'As above' } : fact));
  const content = card.facts
    .filter(isDocument)
    .map(valueOf)
    .find((value) => typeof value === 'string');
  // The title is worded as a question for approvals. Nothing is asked here, so "Send this email?"
  // becomes "Send this email".
  return (
    <article className="rounded-3 border border-line-2 text-ui">
      <h3 className="border-b border-line px-4 py-2.5 font-semibold">{card.title.replace(/\?$/, '')}</h3>
      <div className="p-4">
        <ApprovalFacts args={act.args} facts={facts} isOutgoing={card.destination !== undefined} />
        {content && <MarkdownContent content={content} className="mt-3" />}
      </div>
    </article>
  );
}
