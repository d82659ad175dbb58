/*
 * Shows the best evidence there is of what the workflow will deliver. A rehearsed result comes
 * first, then a composed example; otherwise an empty state explains what is being waited for, with
 * a sample from the last safe test beneath it if one can be read. Composing an example is a
 * request made from here, while the preview itself arrives through the authoring state passed in.
 */
import { FileText } from 'lucide-react';
import { toast } from 'sonner';
import { MarkdownContent } from '#renderer/chat/markdown/MarkdownContent.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { OutputPreview } from '#shared/schemas/planView.ts';
import type { Authoring } from '../session/useAuthoringSession.ts';
import { deriveProof } from './footerCta.ts';
import { RehearsedResult } from './RehearsedResult.tsx';

/**
 * Limits the sample in characters; a longer text is cut off without a mark.
 */
const MAX_SAMPLE_CHARS = 4000;
/**
 * The order is the precedence: an output with both `content` and `text` is shown by its `content`.
 */
const TEXT_FIELDS = ['content', 'text', 'body', 'markdown', 'html', 'email'];

/**
 * Formats and destinations share this one table. A value that isn't listed is shown as it stands.
 */
const BADGES = new Map([
  ['prose', 'Text'],
  ['table', 'Table'],
  ['list', 'List'],
  ['workspace', 'Documents'],
  ['email', 'Email'],
  ['slack', 'Slack'],
]);

/**
 * The keys are the reasons that the server gives for not composing, so a new reason needs its text
 * here.
 */
const NOT_COMPOSED = {
  no_compose_step: 'No deliverable step to preview yet — finish building the plan first.',
  provider_error: 'Couldn’t compose the preview (model unavailable or timed out). Try again.',
};

const EMPTY_STATES = {
  noSteps: {
    title: 'Nothing to show yet',
    text: 'Tavrin is still putting your workflow together — the result preview will appear here.',
  },
  testing: {
    title: 'Testing safely…',
    text: 'Tavrin is proving each step with a safe dry run. Your result preview appears here once it runs — nothing is sent or changed.',
  },
  needsFix: {
    title: 'Waiting on a fix',
    text: 'A step needs attention before Tavrin can produce the result. Resolve it in the Plan tab, then preview here.',
  },
  ready: {
    title: 'Preview the result',
    text: 'See an example of exactly what you’ll receive before scheduling — with placeholder data first, real values on the live run.',
  },
};

function deliverableText(value: unknown): string | undefined {
  // Only the first entry of a list is sampled. For `[{ text: ' ', body: 'Hi' }]` the blank `text`
  // is passed over and the result is "Hi"; an empty list, or a record with none of the fields,
  // gives undefined.
  const first: unknown = Array.isArray(value) ? value[0] : value;
  const candidates = isRecord(first) ? TEXT_FIELDS.map((field) => first[field]) : [first];
  return candidates
    .find((text): text is string => typeof text === 'string' && text.trim() !== '')
    ?.slice(0, MAX_SAMPLE_CHARS);
}

/** What stands in for the output of an agent's step, which a test does not run. */
const isInternalJudgment = (outputs: unknown) =>
  isRecord(outputs) && outputs.status === 'ready' && 'summary' in outputs;

/** What the workflow will deliver. */
export function ResultTabBody({ authoring, isTesting }: { authoring: Authoring; isTesting: boolean }) {
  const { ids, outputPreview, planView, readiness } = authoring;
  const compose = api.authoring.generateOutputPreview.useMutation({
    onSuccess({ ran, skippedReason }) {
      // A composition that was skipped arrives as a success with `ran` false, so it has to be
      // reported here; `onError` sees only requests that failed.
      if (!ran) toast.error(skippedReason ? NOT_COMPOSED[skippedReason] : 'Preview unavailable right now.');
    },
    onError: toastError,
  });
  // Comes before any look at the plan or its tests, so a result stays visible whatever state the
  // steps are in.
  if (outputPreview?.kind === 'rehearsed') {
    return <RehearsedResult result={outputPreview} verdict={readiness?.outputJudgeVerdict ?? undefined} />;
  }
  if (outputPreview?.kind === 'preview') {
    return (
      <div className="grid grid-cols-1 gap-2 p-4">
        <h2 className="text-title">
          What you'll get{' '}
          <span className="text-ui font-normal text-ink-2">— the deliverable this produces</span>
        </h2>
        <OutputPreviewCard preview={outputPreview} />
      </div>
    );
  }

  // The order decides when several apply. Without steps there is nothing to test, and while a test
  // is running its outcome is awaited before a step is said to need a fix.
  let state: keyof typeof EMPTY_STATES = 'ready';
  if (!planView?.steps.length) state = 'noSteps';
  else if (isTesting) state = 'testing';
  else if (deriveProof(readiness).kind === 'needs_attention') state = 'needsFix';
  // Offered only in the `ready` state; in the others the empty state gets `false` and shows no
  // action.
  const button = (
    <Button pending={compose.isPending} onClick={() => compose.mutate(ids)}>
      {compose.isPending ? 'Composing…' : 'Preview output'}
    </Button>
  );
  return (
    <div className="grid grid-cols-1 p-4 pt-10">
      {state === 'testing' ? (
        <Spinner className="mx-auto size-5 text-ink-3" />
      ) : (
        <FileText className="mx-auto size-5 text-ink-3" />
      )}
      <h2 className="sr-only">Result</h2>
      <EmptyState {...EMPTY_STATES[state]} action={state === 'ready' && button} className="pt-1.5" />
      <OutputPreviewCard preview={outputPreview} />
    </div>
  );
}

function OutputPreviewCard({ preview }: { preview: OutputPreview | undefined }) {
  // A rehearsed result has its own component. Ruling it out here also narrows the type to the two
  // kinds that are handled below.
  if (!preview || preview.kind === 'none' || preview.kind === 'rehearsed') return null;
  if (preview.kind === 'fallback') {
    const text = !isInternalJudgment(preview.outputs) && deliverableText(preview.outputs);
    if (!text) return null;
    return (
      <article className="rounded-3 border border-line-2">
        <h3 className="border-b border-line px-4 py-2.5 text-ui font-semibold">
          Sample from your last safe test
        </h3>
        <MarkdownContent content={text} className="p-4" />
      </article>
    );
  }
  const { description, format, destination, skeletonContent } = preview.payload;
  // The set removes a repetition: an email sent by email has `email` as both format and
  // destination, and gets one badge. The filter drops values that are missing.
  const badges = [...new Set([format, destination])].filter(Boolean);
  return (
    <article className="rounded-3 border border-line-2">
      {(description || badges.length > 0) && (
        <div className="flex items-center gap-1.5 border-b border-line px-4 py-2.5 text-ui">
          <p className="mr-auto font-semibold">{description}</p>
          {badges.map((badge) => (
            <Pill key={badge}>{BADGES.get(badge) ?? badge}</Pill>
          ))}
        </div>
      )}
      {skeletonContent ? (
        <MarkdownContent content={skeletonContent} className="p-4" />
      ) : (
        <p className="p-4 text-ink-2 italic">Preview is being prepared…</p>
      )}
      <p className="border-t border-line px-4 py-2 text-small text-ink-2">
        Example with placeholder data — the real run fills in live values.
      </p>
    </article>
  );
}
