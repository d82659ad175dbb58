/*
 * Shows a question about the business and saves the owner's answer, whether an offered option or
 * typed text. The raw payload goes through the schema first, so the card is only given a gap that
 * could be read. Answering and dismissing are two mutations that block each other while pending,
 * and both end with a refresh of the feed.
 */
import { useId } from 'react';
import { toast } from 'sonner';
import { z } from 'zod';
import { useHomeCardExits } from '#renderer/cards/homeCardExits.tsx';
import { WorkItemActions } from '#renderer/cards/WorkItemActions.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { Entry } from '#renderer/ui/Sheet.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { forgetUnsentFields, useUnsentText } from '#renderer/shell/unsentWork.ts';

/**
 * Without an id or a question the whole gap is refused, while broken options only become an empty
 * list: options: "none" is read as [].
 */
const KnowledgeGapSchema = z.object({
  gapId: z.string().min(1),
  question: z.string().min(1),
  why: z.string().nullish(),
  options: z.array(z.string()).catch([]),
  proposedValue: z.string().nullish(),
});
type KnowledgeGap = z.infer<typeof KnowledgeGapSchema>;

/**
 * Does not throw: a payload that does not fit gives undefined, and the caller can show another
 * card.
 */
export const readKnowledgeGap = (payload: unknown): KnowledgeGap | undefined =>
  KnowledgeGapSchema.safeParse(payload).data;

interface KnowledgeGapCardProps {
  gap: KnowledgeGap;
  time: string;
  /** Only on Home it can be put off. */
  homeCardKey?: string;
}

/** A fact about the business that agents keep missing. No agent waits for it, so it carries no flag. */
export function KnowledgeGapCard({ gap, time, homeCardKey }: KnowledgeGapCardProps) {
  const { gapId, question, why, options, proposedValue } = gap;
  const workspaceId = useActiveProjectId();
  const { feed, companyState } = api.useUtils();
  // The gap's id keeps the drafts of different questions apart.
  const [text, setText] = useUnsentText(`home:gap:${gapId}`, proposedValue ?? '');
  const questionId = useId();
  const refresh = () => void feed.listItems.invalidate();
  const answer = api.knowledgeGaps.answer.useMutation({
    onSuccess(_saved, sent) {
      toast.success('Saved to your company facts', { description: sent.answer });
      // Must be the same key as the one given to useUnsentText, or the draft would outlive the
      // saved answer.
      forgetUnsentFields(workspaceId, `home:gap:${gapId}`);
      void companyState.invalidate();
    },
    // Outside the card: settled elsewhere, it leaves with the next refresh.
    onError: toastError,
    onSettled: refresh,
  });
  const dismissal = api.knowledgeGaps.dismiss.useMutation({ onError: toastError, onSettled: refresh });
  // A hook cannot be skipped, so it also runs without a card key; the menu below then leaves its
  // exits out.
  const exits = useHomeCardExits(homeCardKey ?? '', { title: question, removable: false });
  const isBusy = answer.isPending || dismissal.isPending;
  // Options and typed text both pass through here: " 9 to 5 " is sent as "9 to 5", and spaces
  // alone send nothing.
  const send = (value: string) => value.trim() && answer.mutate({ workspaceId, gapId, answer: value.trim() });

  return (
    <Entry kind="Fact" time={<RelativeTime iso={time} />}>
      <h3 id={questionId} className="text-title wrap-anywhere">
        {question}
      </h3>
      {why && <p className="mt-0.75 max-w-176 text-ink-2">{why}</p>}
      <form
        aria-labelledby={questionId}
        className="mt-2.5 flex flex-wrap items-center gap-2"
        onSubmit={(event) => {
          // Keeps the browser from sending the form itself and reloading the page.
          event.preventDefault();
          if (!isBusy) send(text);
        }}
      >
        {options.map((option) => (
          <Button key={option} size="sm" disabled={isBusy} onClick={() => send(option)}>
            {option}
          </Button>
        ))}
        <Input
          size="sm"
          aria-label="Your answer"
          placeholder="Type your answer…"
          value={text}
          onChange={({ target }) => setText(target.value)}
          className="w-56"
        />
        {text.trim() && (
          <Button type="submit" size="sm" variant="accent" pending={answer.isPending}>
            Save answer
          </Button>
        )}
        <WorkItemActions
          actions={[]}
          menuItems={[
            {
              label: 'Never ask this',
              disabled: isBusy,
              onSelect: () => dismissal.mutate({ workspaceId, gapId }),
            },
          ]}
          teachItems={homeCardKey ? exits : undefined}
        />
      </form>
    </Entry>
  );
}
