import { Fragment, useDeferredValue, useEffect, useRef, useState, type ReactNode } from 'react';
import { SenderSection } from '#renderer/cards/senders/SenderPieces.tsx';
import { INBOX_FACET_NOT_SORTED } from '#shared/inbox/views.ts';
import type { SenderCard } from '#shared/rooms/index.ts';
import { NoteButton } from '../notes/InboxNotes.tsx';
import type { NotePlace } from '../notes/workNote.ts';
import { WORK_SECTIONS, type OrderedWork, type WorkSection } from './workOrder.ts';

/** Senders are drawn so many at a time, as the owner scrolls. */
const PAGE = 25;
const FIRST = 10;

export const SECTION_TITLES: Record<WorkSection, string> = {
  needs: 'Needs you',
  unsorted: INBOX_FACET_NOT_SORTED.label,
  handled: 'Handled',
  lower: 'Ranked lower',
};

/** What stands in the list where a card once stood. */
export interface Insert {
  id: string;
  place: NotePlace;
  node: ReactNode;
}

interface MoreSendersProps {
  /** How many senders stand above it. Missing while more of them are being drawn. */
  drawn: number | undefined;
  onMore: () => void;
}

/** Stays in its place while more are drawn: the list would get shorter under the owner's hand. */
function MoreSenders({ drawn, onMore }: MoreSendersProps) {
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (drawn === undefined) return;
    // A busy window hands over several reports at once, the oldest first.
    const observer = new IntersectionObserver(
      (seen) => seen.some(({ isIntersecting }) => isIntersecting) && button.current?.click(),
      { root: button.current?.closest('[role=tabpanel]'), rootMargin: '800px' },
    );
    if (button.current) observer.observe(button.current);
    return () => observer.disconnect();
  }, [drawn]);
  return (
    <div className="border-t border-line p-3 text-center">
      <NoteButton ref={button} onClick={onMore}>
        Show more senders
      </NoteButton>
    </div>
  );
}

interface WorkSectionsProps {
  list: OrderedWork;
  inserts: readonly Insert[];
  /** A card that has to be drawn, however far down it stands. */
  isWanted: (card: SenderCard) => boolean;
  renderSender: (card: SenderCard) => ReactNode;
}

export function WorkSections({ list, inserts, isWanted, renderSender }: WorkSectionsProps) {
  const [asked, setAsked] = useState(PAGE);
  // What fills the window is drawn before the rest of the first page.
  const page = useDeferredValue(asked, FIRST);
  const sections = WORK_SECTIONS.map((section) => ({
    section,
    cards: list.cards.filter((card) => list.sectionOf(card) === section),
  }));
  const inOrder = sections.flatMap(({ cards }) => cards);
  const limit = Math.max(page, inOrder.findLastIndex(isWanted) + 1);
  if (limit > asked) setAsked(limit);
  const drawn = new Set(inOrder.slice(0, limit));

  return (
    <>
      {sections.map(({ section, cards }) => {
        const items = cards
          .filter((card) => drawn.has(card))
          .map((card) => <Fragment key={`sender:${card.senderKey}`}>{renderSender(card)}</Fragment>);
        for (const { id, place, node } of inserts.filter((insert) => insert.place.section === section)) {
          const row = (
            <div key={id} className="border-t border-line px-4 py-1 empty:hidden">
              {node}
            </div>
          );
          items.splice(place.index, 0, row);
        }
        const mails = cards.flatMap(({ lines }) => lines);
        // A sender who needs the owner brings all its other mail along.
        const count = mails.filter(({ needsYou }) => needsYou || section !== 'needs').length;
        return (
          items.length > 0 && (
            <SenderSection key={section} title={SECTION_TITLES[section]} count={count}>
              {items}
            </SenderSection>
          )
        );
      })}
      {limit < inOrder.length && (
        <MoreSenders drawn={page === asked ? limit : undefined} onMore={() => setAsked(limit + PAGE)} />
      )}
    </>
  );
}
