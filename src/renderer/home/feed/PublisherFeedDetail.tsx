/*
 * Renders what a feed card shows when opened and, as a separate component, the buttons that rate
 * it. For a briefing the whole result is fetched, and once it has an answer, that takes the place
 * of the item's own summary, narrative and highlights. Until then, or where there is no answer,
 * the item's own words are shown. Both components read the item as the feed list delivers it, so a
 * new rating comes back through a refresh of that list.
 */
import { FileText, ThumbsDown, ThumbsUp } from 'lucide-react';
import { useEffect } from 'react';
import { Link } from 'react-router';
import { MarkdownContent } from '#renderer/chat/markdown/MarkdownContent.tsx';
import { ExternalLink } from '#renderer/chat/results/ExternalLink.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import type { HomeFeedItem } from '#shared/home/index.ts';
import { recordFactsOf, sourceText } from './recordFacts.ts';

/** What a run has reported. Records tell of themselves. */
export const isBriefing = ({ runId, recordType }: HomeFeedItem): boolean =>
  runId !== null && recordType === null;

/** What a card holds beyond its face: of a briefing the whole result, of which its own words are a summary. */
export function PublisherFeedDetail({ item }: { item: HomeFeedItem }) {
  const { id, openedAt, narrative, highlights, recommendation, keyFacts, previews } = item;
  const { client } = api.useUtils();
  // For a record the query stays off and the result undefined, so it shows its narrative and
  // highlights.
  const { data: result } = api.feed.result.useQuery({ id }, { enabled: isBriefing(item) });
  // Sent when the detail appears for an item not opened before. The dependencies keep further
  // renders from sending it again, and a failure is swallowed.
  useEffect(() => {
    // Only counted.
    if (!openedAt) client.feed.markOpened.mutate({ id }).catch(() => {});
  }, [client, id, openedAt]);

  // Key facts come first and are marked as no links, so a web address among them stays plain text.
  const facts = [
    ...keyFacts.map(({ label, value }) => ({ label, text: value, isLink: false })),
    ...recordFactsOf(item),
  ];
  // Beside the result itself it says nothing.
  const whyReason = result?.answer ? null : item.whyReason;
  // A source without text becomes an empty list, which flatMap drops, and the Set keeps the first
  // of equal ones: a, nothing, b, a leaves a and b. The texts must differ because they also serve
  // as React keys below.
  const sources = [...new Set(item.sources.flatMap((source) => sourceText(source) ?? []))];
  return (
    <div data-card-content className="mt-2 max-w-176 cursor-auto space-y-2.5">
      {result?.answer ? (
        <MarkdownContent content={result.answer} />
      ) : (
        <>
          {isBriefing(item) && <p>{item.lede ?? item.teaser}</p>}
          {narrative.map((paragraph) => (
            <p key={paragraph}>{paragraph}</p>
          ))}
          {highlights.length > 0 && (
            <ul className="list-disc space-y-1 pl-4 marker:text-ink-3">
              {highlights.map((text) => (
                <li key={text}>{text}</li>
              ))}
            </ul>
          )}
        </>
      )}
      {result && result.documents.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {result.documents.map((document) => (
            <Link key={document.id} to={`/artifacts/${document.id}`} className={buttonStyles({ size: 'sm' })}>
              <FileText />
              {document.name}
            </Link>
          ))}
        </div>
      )}
      {recommendation && (
        <p>
          <b>What to do: </b>
          {recommendation}
        </p>
      )}
      {facts.length > 0 && (
        <dl className="grid grid-cols-[minmax(6rem,auto)_minmax(0,1fr)] border-t border-line text-ui">
          {facts.map(({ label, text, isLink }) => (
            <div
              key={`${label}:${text}`}
              className="col-span-2 grid grid-cols-subgrid border-b border-line py-1"
            >
              <dt className="pr-4 text-ink-2">{label || 'Fact'}</dt>
              <dd className="wrap-anywhere">
                {isLink ? (
                  <ExternalLink url={text} marked>
                    {text}
                  </ExternalLink>
                ) : (
                  text
                )}
              </dd>
            </div>
          ))}
        </dl>
      )}
      {previews.length > 0 && (
        <ul className="divide-y divide-line border-y border-line text-ui">
          {previews.map(({ title, meta, url }) => (
            <li key={`${title}:${url}`} className="py-1.5">
              <ExternalLink url={url ?? ''} marked>
                {title}
              </ExternalLink>
              {meta && <p className="text-small text-ink-3">{meta}</p>}
            </li>
          ))}
        </ul>
      )}
      {(sources.length > 0 || whyReason) && (
        <p className="text-small wrap-anywhere text-ink-3">
          {whyReason}
          {sources.length > 0 && (whyReason ? ' From ' : 'From ')}
          {sources.map((text, place) => (
            <span key={text}>
              {place > 0 && ', '}
              <ExternalLink url={text}>{text}</ExternalLink>
            </span>
          ))}
        </p>
      )}
    </div>
  );
}

/**
 * With as const the type of feedback stays "more" or "less" and does not widen to string.
 */
const FEEDBACK = [
  { feedback: 'more', label: 'More like this', Icon: ThumbsUp },
  { feedback: 'less', label: 'Less like this', Icon: ThumbsDown },
] as const;

/** The ranking learns from it. Pressed again, it is taken back. */
export function FeedbackButtons({ item }: { item: HomeFeedItem }) {
  const { feed } = api.useUtils();
  const { mutate, variables, isPending } = api.feed.feedbackItem.useMutation({
    onError: toastError,
    // The promise is returned on purpose: the mutation stays pending until the list has been
    // fetched again, so the old rating does not flash up in between.
    onSettled: () => feed.listItems.invalidate(),
  });
  // While the request runs, the value just sent counts, so the button answers at once. Pressing
  // "more" on an item already rated "more" sends null and neither button looks pressed; after an
  // error the item's own rating shows again.
  const current = isPending ? variables.feedback : item.feedback;
  return (
    <span className="ml-auto flex">
      {FEEDBACK.map(({ feedback, label, Icon }) => (
        <Button
          key={feedback}
          size="sm"
          variant="quiet"
          aria-pressed={current === feedback}
          className="aria-pressed:bg-selected aria-pressed:text-ink"
          onClick={() => mutate({ id: item.id, feedback: current === feedback ? null : feedback })}
        >
          <Icon className="size-3.5!" />
          {label}
        </Button>
      ))}
    </span>
  );
}
