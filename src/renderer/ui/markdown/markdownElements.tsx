import type { ComponentProps, MouseEvent, ReactNode } from 'react';
import type { Components } from 'react-markdown';
import { cn } from '../cn.ts';
import { processChildren } from './textTransforms.tsx';

export type MarkdownVariant = 'chat' | 'document';

type ElementStyles = Partial<Record<keyof Components, string>>;

const chatStyles = {
  h1: 'mt-4 mb-1.5 text-body font-semibold first:mt-0',
  h2: 'mt-3.5 mb-1 text-ui font-semibold first:mt-0',
  h3: 'mt-3 mb-1 text-small font-semibold first:mt-0',
  h4: 'mt-3 mb-1 text-small font-semibold text-ink-2 first:mt-0',
  p: 'mb-2 last:mb-0',
  li: 'pl-0.5 marker:text-ink-3 [&>p]:mb-1',
  ul: 'mb-2 list-disc space-y-0.5 pl-5 last:mb-0 [.contains-task-list]:list-none [.contains-task-list]:pl-1',
  ol: 'mb-2 list-decimal space-y-0.5 pl-5 last:mb-0',
  strong: 'font-semibold',
  em: 'italic',
  del: 'text-ink-3 line-through',
  a: 'font-medium text-accent-ink underline decoration-line-2 underline-offset-3 hover:decoration-current',
  pre: 'mb-2 overflow-x-auto rounded-2 bg-well px-3 py-2.5 font-mono text-small last:mb-0',
  blockquote: 'mb-2 border-l-2 border-line-2 pl-3 text-ink-2 italic last:mb-0',
  hr: 'my-3 border-line',
  table: 'w-full border-collapse text-ui',
  thead: 'border-b border-line-2',
  th: 'py-1 pr-4 text-left text-small font-semibold text-ink-3 last:pr-0',
  td: 'border-t border-line py-1 pr-4 align-top last:pr-0',
} satisfies ElementStyles;

const documentStyles: typeof chatStyles = {
  ...chatStyles,
  h1: 'mt-7 mb-3 text-page font-bold first:mt-0',
  h2: 'mt-6 mb-2 text-head font-semibold first:mt-0',
  h3: 'mt-5 mb-1.5 text-body font-semibold first:mt-0',
  h4: 'mt-4 mb-1 text-small font-semibold first:mt-0',
  p: 'mb-3.5 leading-relaxed last:mb-0',
  ul: 'mb-3.5 list-disc space-y-1.5 pl-7 last:mb-0 [.contains-task-list]:list-none [.contains-task-list]:pl-1',
  ol: 'mb-3.5 list-decimal space-y-1.5 pl-7 last:mb-0',
  pre: 'mb-3.5 overflow-x-auto rounded-2 bg-well px-4 py-3.5 font-mono text-small last:mb-0',
  blockquote: 'mb-3.5 border-l-2 border-line-2 py-1 pl-4 text-ink-2 italic last:mb-0',
  hr: 'my-6 border-line',
  th: 'py-2 pr-5 text-left text-ui font-semibold text-ink-3 last:pr-0',
  td: 'border-t border-line py-2 pr-5 align-top last:pr-0',
};

const variantMap = { chat: chatStyles, document: documentStyles };

/** What each element of a text becomes. Everything that is left out keeps its plain form. */
export function markdownElements(variant: MarkdownVariant, scopeId?: string): Components {
  const styles = variantMap[variant];
  const transformed = (children: ReactNode) => processChildren(children, scopeId);

  return {
    ...Object.fromEntries(
      Object.entries(styles).map(([Tag, style]) => [
        Tag,
        ({ id, start, style: alignment, className, children }: ComponentProps<'ol'>) => {
          const Element = Tag as 'ol';
          return (
            <Element {...{ id, start }} style={alignment} className={cn(style, className)}>
              {children}
            </Element>
          );
        },
      ]),
    ),
    p: ({ children }) => <p className={styles.p}>{transformed(children)}</p>,
    li: ({ children, className }) => <li className={cn(styles.li, className)}>{transformed(children)}</li>,
    a: ({ href, children, id }) => <Link {...{ href, children, id }} className={styles.a} />,
    code: ({ className, children }) =>
      className?.includes('language-') ? (
        <code className={cn('text-[0.95em]', className)}>{children}</code>
      ) : (
        <code className="rounded-1 bg-well px-1 py-px font-mono text-[0.85em] [pre_&]:bg-transparent [pre_&]:p-0 [pre_&]:text-[0.95em]">
          {transformed(children)}
        </code>
      ),
    table: ({ children }) => (
      <div className="mb-2 overflow-x-auto last:mb-0">
        <table className={styles.table}>{children}</table>
      </div>
    ),
  };
}

interface LinkProps {
  href?: string;
  id?: string;
  className: string;
  children?: ReactNode;
}

function Link({ href, ...rest }: LinkProps) {
  if (!href?.startsWith('#')) return <a {...rest} href={href} target="_blank" rel="noopener noreferrer" />;
  // To a footnote and back: the window's address stays as it is.
  const scroll = (event: MouseEvent) => {
    event.preventDefault();
    document.getElementById(decodeURIComponent(href.slice(1)))?.scrollIntoView({ block: 'center' });
  };
  return <a {...rest} href={href} onClick={scroll} />;
}
