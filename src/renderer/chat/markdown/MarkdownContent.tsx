import { Component, memo, type ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { lazyPart } from '#renderer/ui/lazyPart.tsx';
import type { MarkdownVariant } from './markdownElements.tsx';

const MarkdownBody = lazyPart(async () => (await import('./MarkdownBody.tsx')).MarkdownBody);
/** For a place that must not change its height once it is drawn. */
export const { load: loadMarkdownBody, useLoaded: useMarkdownLoaded } = MarkdownBody;

interface MarkdownContentProps {
  content: string;
  className?: string;
  variant?: MarkdownVariant;
  /** The message that the text belongs to: its citations open there. */
  citationScopeId?: string;
}

/** Draws markdown that a model or a person wrote. HTML in it shows as text. */
export const MarkdownContent = memo(function MarkdownContent({
  content,
  className,
  variant = 'chat',
  citationScopeId,
}: MarkdownContentProps) {
  const text = stripInvokeTags(content);
  // All texts of a page change at once, and not each when React gets to it.
  const isLoaded = useMarkdownLoaded();
  return (
    <div className={cn('markdown-content min-w-0 wrap-anywhere', className)}>
      <OrPlainText text={text}>
        {isLoaded && <MarkdownBody text={text} variant={variant} scopeId={citationScopeId} />}
      </OrPlainText>
    </div>
  );
});

interface OrPlainTextProps {
  text: string;
  children: ReactNode;
}

interface OrPlainTextState {
  text: string;
  hasFailed: boolean;
}

/** Shows a text as it was written until it is drawn, and for good when it can't be. */
class OrPlainText extends Component<OrPlainTextProps, OrPlainTextState> {
  override state = { text: '', hasFailed: false };

  static getDerivedStateFromError = () => ({ hasFailed: true });

  /** A text that only grows is not tried again with every word; another one is. */
  static getDerivedStateFromProps = ({ text }: OrPlainTextProps, last: OrPlainTextState) =>
    last.hasFailed && text.startsWith(last.text) ? null : { text, hasFailed: false };

  override render() {
    const { text, children } = this.props;
    return this.state.hasFailed || !children ? <p className="whitespace-pre-wrap">{text}</p> : children;
  }
}

const openingTag = (tag: string, end: string) => `<${tag}\\s+name="[^"]*"\\s*${end}>`;

const LEAKS = ['invoke', 'parameter'].flatMap((tag) => [
  new RegExp(`${openingTag(tag, '')}[\\s\\S]*?</${tag}>`, 'g'),
  new RegExp(openingTag(tag, '/?'), 'g'),
]);

/** Takes out the markup of tool calls that a model wrote into its answer. */
export const stripInvokeTags = (text: string): string =>
  LEAKS.reduce((cleaned, leak) => cleaned.replaceAll(leak, ''), text).trimStart();
