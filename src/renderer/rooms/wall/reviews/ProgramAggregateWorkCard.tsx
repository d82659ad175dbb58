/** The inside of a digest: by its sections or senders, and by what backs each row. */
import type { ReactNode } from 'react';
import { LineButton } from '#renderer/cards/senders/SenderPieces.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { countOf } from '#shared/countOf.ts';
import {
  isFactBacked,
  type ClearanceRow,
  type ProgramWorkDeliverable,
  type ProgramWorkSection,
  type ProgramWorkSourceRef as SourceRef,
} from '#shared/rooms/index.ts';
import { clearanceRowChip, clearanceRowReason, groupSourcesByActor, sourcesNamed } from './clearanceRules.ts';
import type { DigestActions } from './useClearanceRowActions.ts';

/**
 * Limits the senders within one section. The rest go into a further fold, and sender groups
 * outside sections are not limited.
 */
const SENDERS_SHOWN = 8;

/**
 * Passed on unchanged from the card down to its sections and rows, so one renderSource draws the
 * messages wherever they appear.
 */
interface DigestProps {
  deliverable: ProgramWorkDeliverable;
  /** As a list item. */
  renderSource: (ref: SourceRef) => ReactNode;
}

function SenderFold({
  actor,
  count,
  summary,
  children,
}: {
  actor: string;
  /**
   * Given apart from the children, which are already rendered and are not counted here.
   */
  count: number;
  /**
   * Only the sender groups pass one; sections and clearance rows leave it out.
   */
  summary?: string;
  children: ReactNode;
}) {
  return (
    <Disclosure
      label={
        <span className="min-w-0 wrap-anywhere">
          {actor} · {count}
        </span>
      }
    >
      {summary && <p className="text-ui text-ink-2">{summary}</p>}
      <ul>{children}</ul>
    </Disclosure>
  );
}

function Section({ section, deliverable, renderSource }: DigestProps & { section: ProgramWorkSection }) {
  // A Set makes the lookup cheap and ignores an id that is listed twice.
  const members = new Set(section.memberSourceItemIds);
  // Filters the deliverable's own references, so they keep its order, and a member id without a
  // reference drops out. The counts in the headings come from this list, not from the member ids.
  const refs = deliverable.sourceRefs.filter(({ sourceItemId }) => members.has(sourceItemId));
  const folds = groupSourcesByActor(refs).map(({ actor, items }) => (
    <SenderFold key={actor} actor={actor} count={items.length}>
      {items.map(renderSource)}
    </SenderFold>
  ));
  // With eleven senders, eight stand open to view and three go under "Show". With eight or fewer
  // this is empty and the extra fold is not drawn.
  const more = folds.slice(SENDERS_SHOWN);
  return (
    <section className="space-y-1 text-ui wrap-anywhere">
      <h4 className="font-semibold">
        {section.title} <span className="font-normal text-ink-3">· {refs.length}</span>
      </h4>
      <p className="text-ink-2">{section.summary}</p>
      {section.whyItMatters && (
        <p className="text-ink-2">
          <span className="font-medium text-ink">Why it matters:</span> {section.whyItMatters}
        </p>
      )}
      <h5 className="pt-1 text-small font-medium text-ink-3">By sender · {countOf(refs.length, 'email')}</h5>
      {folds.slice(0, SENDERS_SHOWN)}
      {more.length > 0 && (
        <Disclosure label={`Show ${countOf(more.length, 'more sender')}`}>{more}</Disclosure>
      )}
    </section>
  );
}

export function ProgramAggregateWorkCard(props: DigestProps) {
  const { deliverable, renderSource } = props;
  // Sections come first: as soon as there is one, the sender groups are not shown at all.
  if (deliverable.sections.length > 0)
    return deliverable.sections.map((section) => <Section key={section.key} section={section} {...props} />);
  // The number on the fold is the stored count of the group, while its rows are the sources found
  // for its ids.
  return deliverable.senderGroups.map(({ actor, count, summary, sourceItemIds }) => (
    <SenderFold key={actor} {...{ actor, count, summary }}>
      {sourcesNamed(deliverable, sourceItemIds).map(renderSource)}
    </SenderFold>
  ));
}

function Row({
  row,
  deliverable,
  renderSource,
  actions,
}: DigestProps & { row: ClearanceRow; actions: DigestActions }) {
  // Found once and used for the fold, the chip and the reason, so that all three speak of the same
  // messages.
  const refs = sourcesNamed(deliverable, row.sourceItemIds);
  const chip = clearanceRowChip(row, refs);
  // Shown next to the chip only when it says something other than the chip's label.
  const reason = clearanceRowReason(row.evidenceClass, refs);
  // The same scope decides whether the buttons appear and what is asked to be marked. When it
  // covers no message, the row has neither button.
  const scope = { kind: 'row', sourceItemIds: row.sourceItemIds } as const;
  return (
    <li className="space-y-1 py-2">
      <SenderFold actor={row.actor} count={refs.length}>
        {refs.map(renderSource)}
      </SenderFold>
      <p className="flex flex-wrap items-center gap-x-2 text-small text-ink-2">
        <Pill tone={row.evidenceClass === 'conflict' ? 'needs' : 'neutral'}>{chip.label}</Pill>
        {reason !== chip.label && reason}
      </p>
      {actions.scoped(scope).length > 0 && (
        <div className="-ml-2.5 flex gap-1">
          <LineButton variant="quiet" busy={actions.pending} onPress={() => actions.askToMark(scope)}>
            Mark read
          </LineButton>
          <LineButton variant="quiet" busy={actions.pending} onPress={() => actions.keepRowUnread(row)}>
            Keep unread
          </LineButton>
        </div>
      )}
    </li>
  );
}

/**
 * Splits the rows at the trust line: those without a backing fact stand above it, where the owner
 * has to judge, and the others below.
 */
export function ClearanceRows(props: DigestProps & { actions: DigestActions }) {
  const { deliverable, actions } = props;
  // The key joins evidence class and sender, because one sender can have a row in more than one
  // class.
  const rows = (backed: boolean) =>
    deliverable.clearanceRows
      .filter(({ evidenceClass }) => isFactBacked(evidenceClass) === backed)
      .map((row) => <Row key={`${row.evidenceClass}:${row.actor}`} row={row} {...props} />);
  // The order matters: `false` gives the rows above the line, `true` those below.
  const [above, below] = [rows(false), rows(true)];
  // Counts the messages that can be marked, not the rows, so it can be 0 while rows still stand
  // below the line. The button is then left out.
  const markable = actions.scoped({ kind: 'fact_backed' }).length;
  return (
    <div>
      {above.length > 0 && <ul>{above}</ul>}
      {below.length > 0 && (
        <>
          <div className="flex flex-wrap items-center justify-between gap-2 border-t border-dashed border-line pt-2">
            <h4 className="text-small font-semibold text-ink-2">Trust line: a fact backs everything below</h4>
            {markable > 0 && (
              <LineButton busy={actions.pending} onPress={() => actions.askToMark({ kind: 'fact_backed' })}>
                Mark {markable} fact-backed read
              </LineButton>
            )}
          </div>
          <ul>{below}</ul>
        </>
      )}
    </div>
  );
}
