/* oxlint-disable react/no-array-index-key -- pieces of a text have nothing but their place */
import { useMemo, useState } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { emailTextParagraphs, foldEmailText } from './emailText.ts';

type OpenLink = (url: string) => void;

export const ShowFullEmail = ({ onClick }: { onClick: () => void }) => (
  <button
    type="button"
    className="mt-1 rounded-1 text-small font-medium text-ink hover:underline"
    onClick={onClick}
  >
    Show full email
  </button>
);

/** The beginning of a mail's text, and the rest on request. It has links only where something opens them. */
export function EmailTextFold({ text, onOpenLink }: { text: string; onOpenLink?: OpenLink }) {
  const [expanded, setExpanded] = useState(false);
  const { head, folded } = useMemo(() => foldEmailText(text), [text]);
  const collapsed = folded && !expanded;
  const scrolls = folded && expanded;
  const shown = collapsed ? `${head}…` : text.trimEnd();
  return (
    <div>
      <div
        // The button goes; the keyboard's place passes to the text that it opened.
        ref={scrolls ? takeFocus : undefined}
        {...(scrolls && { tabIndex: 0, role: 'group', 'aria-label': 'Full email' })}
        className={cn(
          'space-y-2 text-ui wrap-anywhere whitespace-pre-wrap text-ink-2',
          scrolls && 'max-h-[24rem] overflow-y-auto',
        )}
      >
        {onOpenLink ? <LinkedText text={shown} onOpenLink={onOpenLink} /> : shown}
      </div>
      {collapsed && <ShowFullEmail onClick={() => setExpanded(true)} />}
    </div>
  );
}

const takeFocus = (element: HTMLElement | null) => element?.focus({ preventScroll: true });

function LinkedText({ text, onOpenLink }: { text: string; onOpenLink: OpenLink }) {
  const paragraphs = useMemo(() => emailTextParagraphs(text), [text]);
  return paragraphs.map((pieces, paragraph) => (
    <p key={paragraph}>
      {pieces.map(({ text: words, url }, piece) =>
        url ? (
          <a
            key={piece}
            href={url}
            draggable={false}
            className="text-accent-ink underline"
            onAuxClick={(event) => event.preventDefault()}
            onClick={(event) => {
              event.preventDefault();
              onOpenLink(url);
            }}
          >
            {words}
          </a>
        ) : (
          words
        ),
      )}
    </p>
  ));
}
