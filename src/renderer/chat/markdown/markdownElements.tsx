/*
 * Builds the map from element names to components that react-markdown draws a text with. A table
 * of class names per variant yields a plain component for each listed tag, and hand-written
 * entries then replace those that need more than classes. Text passes through `processChildren` on
 * the way, which turns file paths and citation markers into controls and hands them the scope.
 * Links and images share a context, so that an image knows when it already stands inside a link.
 */
import { Image as Picture, Square, SquareCheck } from 'lucide-react';
import { createContext, useContext, type ComponentProps, type MouseEvent, type ReactNode } from 'react';
import type { Components } from 'react-markdown';
import { cn } from '#renderer/ui/cn.ts';
import { isExternalWebUrl } from '#shared/externalUrl.ts';
import { processChildren } from './textTransforms.tsx';

export type MarkdownVariant = 'chat' | 'document';

type ElementStyles = Partial<Record<keyof Components, string>>;

// Distances stand above a block, never below: a block that was the last is not styled anew when the next comes.
const chatStyles = {
  h1: 'mt-5 text-head font-semibold',
  h2: 'mt-4.5 text-[1rem]/5.5 font-semibold',
  h3: 'mt-4 text-title font-semibold',
  h4: 'mt-3 font-semibold',
  h5: 'mt-3 font-semibold text-ink-2',
  h6: 'mt-3 font-semibold text-ink-2',
  p: 'mt-2',
  li: 'mt-0.5 pl-0.5 marker:text-ink-3 [&>p:first-child]:mt-0 [&>:is(ul,ol)]:mt-0.5 [&.task-list-item]:list-none',
  ul: 'mt-2 list-disc pl-5',
  ol: 'mt-2 list-decimal pl-5',
  strong: 'font-semibold',
  em: 'italic',
  del: 'text-ink-3 line-through',
  a: 'font-medium text-accent-ink underline decoration-line-2 underline-offset-3 hover:decoration-current',
  pre: 'mt-2 overflow-x-auto rounded-2 bg-well px-3 py-2.5 font-mono text-small',
  blockquote: 'mt-2 border-l-2 border-line-2 pl-3 text-ink-2 italic [&>p:first-child]:mt-0',
  hr: 'mt-3 border-line',
  table: 'w-full border-collapse text-ui wrap-normal',
  thead: 'border-b border-line-2',
  th: 'py-1 pr-4 text-left align-bottom text-small font-semibold text-ink-3 last:pr-0',
  td: 'border-t border-line py-1 pr-4 align-top last:pr-0',
} satisfies ElementStyles;

/**
 * The type demands an entry for each tag that the chat has, and the spread supplies those not
 * restated here, such as `strong` and `table`.
 */
const documentStyles: typeof chatStyles = {
  ...chatStyles,
  h1: 'mt-7 text-page font-bold',
  h2: 'mt-6 text-head font-semibold',
  h3: 'mt-5 text-title font-semibold',
  h4: 'mt-4 font-semibold',
  p: 'mt-3.5 leading-relaxed',
  li: cn(chatStyles.li, 'mt-1.5'),
  ul: 'mt-3.5 list-disc pl-7',
  ol: 'mt-3.5 list-decimal pl-7',
  pre: 'mt-3.5 overflow-x-auto rounded-2 bg-well px-4 py-3.5 font-mono text-small',
  blockquote: 'mt-3.5 border-l-2 border-line-2 py-1 pl-4 text-ink-2 italic [&>p:first-child]:mt-0',
  hr: 'mt-6 border-line',
  th: 'py-2 pr-5 text-left text-ui font-semibold text-ink-3 last:pr-0',
  td: 'border-t border-line py-2 pr-5 align-top last:pr-0',
};

const variantMap = { chat: chatStyles, document: documentStyles };

/** What each element of a text becomes. Everything that is left out keeps its plain form. */
export function markdownElements(variant: MarkdownVariant, scopeId?: string): Components {
  const styles = variantMap[variant];
  // Only strings directly in an element are changed, so each element has to do this for its own
  // text. In `**owed [cite:2]**` the paragraph passes its `strong` child on untouched, and
  // `strong` finds the marker.
  const transformed = (children: ReactNode) => processChildren(children, scopeId);

  return {
    ...Object.fromEntries(
      Object.entries(styles).map(([Tag, style]) => [
        Tag,
        ({ id, start, style: alignment, className, children }: ComponentProps<'ol'>) => {
          // The cast only satisfies the types: `ol` has all the props used here, and `Tag` may be
          // any listed name. Props are picked one by one because react-markdown also passes its
          // syntax node, which does not belong on a DOM element. `start` keeps the first number of
          // a list, and `alignment` that of a table column.
          const Element = Tag as 'ol';
          return (
            <Element {...{ id, start }} style={alignment} className={cn(style, className)}>
              {Tag === 'pre' ? children : transformed(children)}
            </Element>
          );
        },
      ]),
    ),
    // This and the entries below must come after the spread, or the generated components would
    // win.
    p: ({ children }) => <p className={styles.p}>{transformed(children)}</p>,
    li: ({ children, className, id }) => (
      <li id={id} className={cn(styles.li, className)}>
        {transformed(children)}
      </li>
    ),
    // The words of a link are not transformed: a path or marker there would put a button inside an
    // anchor.
    a: ({ href, children, id }) => <Link {...{ href, children, id }} className={styles.a} />,
    img: ({ src, alt }) => <ImageAsLink {...{ src, alt }} className={styles.a} />,
    // The only input that markdown knows is a task's box. It tells a state and takes no click.
    input: ({ checked }) => {
      const Mark = checked ? SquareCheck : Square;
      return (
        <Mark
          role="img"
          aria-label={checked ? 'Done' : 'Not done'}
          className={cn('mr-0.5 -ml-5.5 inline align-[-3px]', checked ? 'text-done-ink' : 'text-ink-3')}
        />
      );
    },
    // What scrolls sideways has to be reached by keyboard.
    pre: ({ children }) => (
      <pre tabIndex={0} className={styles.pre}>
        {children}
      </pre>
    ),
    // A fence that names its language shows its text untouched, so `/tmp/a.txt [cite:2]` in a `js`
    // block stays as it is. Inline code and fences without a language share the other branch; the
    // `pre_&` classes take the small box away inside a fence.
    code: ({ className, children }) =>
      className?.includes('language-') ? (
        <code className={cn('text-[0.95em]', className)}>{children}</code>
      ) : (
        <code className="rounded-1 bg-well px-1 py-px font-mono text-[0.85em] [pre_&]:bg-transparent [pre_&]:p-0 [pre_&]:text-[0.95em]">
          {transformed(children)}
        </code>
      ),
    // The frame scrolls and the table within may grow wider than it. As it takes the focus, it
    // needs a role and a name to be announced by.
    table: ({ children }) => (
      <div tabIndex={0} role="group" aria-label="Table" className="mt-2 overflow-x-auto">
        <table className={styles.table}>{children}</table>
      </div>
    ),
  };
}

/**
 * True for whatever is drawn inside a `Link`. HTML allows no anchor within an anchor.
 */
const InLink = createContext(false);

interface LinkProps {
  href?: string;
  /**
   * The mark of a footnote carries one, so that the way back from the note finds it.
   */
  id?: string;
  className: string;
  children?: ReactNode;
}

function Link({ href, ...rest }: LinkProps) {
  // To a footnote and back: the window's address stays as it is.
  const scroll = (event: MouseEvent) => {
    event.preventDefault();
    // The fragment is percent-encoded in the address but not in the element's id. When no element
    // has that id, nothing scrolls.
    document.getElementById(decodeURIComponent(href?.slice(1) ?? ''))?.scrollIntoView({ block: 'center' });
  };
  // A link without an address takes the second branch too. The title there lets the reader see the
  // full address before clicking.
  return (
    <InLink value>
      {href?.startsWith('#') ? (
        <a {...rest} href={href} onClick={scroll} />
      ) : (
        <a {...rest} href={href} title={href} target="_blank" rel="noopener noreferrer" />
      )}
    </InLink>
  );
}

interface ImageAsLinkProps {
  src?: string;
  alt?: string;
  className: string;
}

/**
 * Stands for an image, which is never fetched: its address can carry whatever the writer has read to whoever
 * answers it, without a click. No spelling of an address is trusted to be a local one.
 */
function ImageAsLink({ src = '', alt, className }: ImageAsLinkProps) {
  const isInLink = useContext(InLink);
  // Without a base, `URL.parse` gives null for an address that has no scheme. `//a.example/x`
  // therefore gets `https:` first, while a relative one such as `chart.png` stays null and ends as
  // a bare label.
  const url = URL.parse(src.startsWith('//') ? `https:${src}` : src);
  // `||` and not `??`, because a blank alt text and the host of an address without one are empty
  // strings, which must fall through too.
  const label = (
    <>
      <Picture className="mr-1 inline size-3.5! align-[-2px]" />
      {alt?.trim() || url?.host || 'Image'}
    </>
  );
  // The parsed form is both checked and linked, so the address that opens is the very one that
  // passed.
  if (isInLink || !url || !isExternalWebUrl(url.href)) return label;
  return (
    <Link href={url.href} className={className}>
      {label}
    </Link>
  );
}
