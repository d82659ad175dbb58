/*
 * Holds the fields in which the owner answers questions, edits a reply and instructs the room.
 * QuestionField and DraftField keep no text of their own: they read the panel's view and edits and
 * report each change back to it. InstructionField keeps its text under the card's id through
 * useUnsentText and lets go of it once it is sent or cancelled. What may be edited or sent is
 * decided in the panel, and the fields only follow it.
 */
import { Check } from 'lucide-react';
import { useId } from 'react';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Letter } from '#renderer/ui/Letter.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import {
  MAX_CARD_ANSWER,
  MAX_CARD_DRAFT,
  MAX_CARD_INSTRUCTION,
  type CardQuestion,
} from '#shared/rooms/index.ts';
import { answerTo, pickedChoice, suggestedChoice } from '../answers.ts';
import type { CardPanel } from './useCardPanel.ts';

export function QuestionField({ panel, field }: { panel: CardPanel; field: CardQuestion }) {
  const { key, label, options = [], why } = field;
  const labelId = useId();
  const answer = answerTo(panel.view.answers, key);
  const isTyping = panel.typing.has(key);
  // While the owner types, no option counts as picked, even if the text happens to equal a label.
  // Otherwise the text field would turn back into a button in the middle of typing.
  const picked = isTyping ? undefined : pickedChoice(field, answer);
  const guess = suggestedChoice(field);
  // The text field appears when there are no options, while the owner types, or when the answer
  // fits no option. With Tuesday and Friday on offer, "Friday" marks its button and hides the
  // field, while "Wednesday" shows the field with that text in it.
  const inOwnWords = options.length === 0 || isTyping || (answer !== '' && !picked);
  return (
    <div role="group" aria-labelledby={labelId} className="space-y-1.5">
      <p id={labelId} className="text-ui font-medium wrap-anywhere">
        {label}
      </p>
      {options.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {options.map((option) => (
            <Button
              key={option.value}
              size="sm"
              aria-pressed={option === picked}
              className={cn(
                'h-auto min-h-7 max-w-full py-1 text-left leading-snug whitespace-normal',
                option === picked && 'border-accent-ink bg-selected',
              )}
              onClick={() => panel.pickChoice(field, option.label)}
            >
              {option === picked && <Check />}
              {option.label}
            </Button>
          ))}
          {!inOwnWords && (
            <Button size="sm" variant="quiet" onClick={() => panel.typeAnswer(key, '')}>
              Something else
            </Button>
          )}
        </div>
      )}
      {inOwnWords && (
        <TextArea
          rows={1}
          autoFocus={isTyping}
          aria-labelledby={labelId}
          placeholder="Your answer"
          maxLength={MAX_CARD_ANSWER}
          value={answer}
          onChange={({ target }) => panel.typeAnswer(key, target.value)}
        />
      )}
      {guess && (
        <p className="text-small text-ink-3">
          {panel.host.leadName} suggests “{guess.label}”. {why}
        </p>
      )}
    </div>
  );
}

export function DraftField({ panel: { view, edits, host, stale, acceptDraft } }: { panel: CardPanel }) {
  const { card } = edits;
  const issuesId = useId();
  // A card whose work is not a draft may still carry text, which is shown plainly. A locked draft
  // is shown as a letter, and only what passes both tests can be edited.
  if (!view.isDraft)
    return card.draft && <p className="text-ui wrap-anywhere whitespace-pre-wrap">{card.draft}</p>;
  if (view.locked)
    return (
      <Letter label="Reply" className="border border-line shadow-none">
        {card.draft}
      </Letter>
    );

  // The view can name an open question by its label as an issue. The question already stands above
  // the draft, so its label is swapped for a pointer to it, and the outer Set folds several of
  // them into one line. That also keeps the list keys unique.
  const questions = new Set(card.missing.map(({ label }) => label));
  const issues = [
    ...new Set(view.issues.map((issue) => (questions.has(issue) ? 'Answer the question above.' : issue))),
  ];
  // An empty field says by itself that there is nothing to send yet.
  const isWritten = edits.draft.trim() !== '';
  // The reply takes the focus only if the host asks for it and no required field is open, so it
  // does not draw the owner past a question. The live region stays mounted even when empty, since
  // screen readers announce changes inside a region that is already there.
  return (
    <div className="space-y-1.5">
      <p className="text-small wrap-anywhere text-ink-3">
        {view.canSend
          ? `Reply to ${card.gmail?.recipient}`
          : 'This reply cannot be sent from here. Copy it to where it should go.'}
      </p>
      <TextArea
        autoFocus={host.focusReply && view.requiredFields.length === 0}
        aria-label="Reply"
        aria-describedby={issuesId}
        rows={4}
        maxLength={MAX_CARD_DRAFT}
        className="max-h-120 px-3.5 py-3 font-serif text-letter"
        value={edits.draft}
        onChange={({ target }) => edits.change({ draft: target.value })}
      />
      <div id={issuesId} aria-live="polite">
        {isWritten && issues.length > 0 && (
          <div className="rounded-2 bg-needs-tint px-3 py-2 text-ui text-needs-ink">
            <p className="font-medium">Before this can go out</p>
            <ul className="list-disc pl-4">
              {issues.map((issue) => (
                <li key={issue}>{issue}</li>
              ))}
            </ul>
            <Button size="sm" className="mt-2" disabled={stale} onClick={() => void acceptDraft()}>
              {view.canSend ? 'Send anyway' : 'Use it anyway'}
            </Button>
          </div>
        )}
      </div>
    </div>
  );
}

export function InstructionField({ panel }: { panel: CardPanel }) {
  // Keyed by the card's id, so the unsent instruction of one card does not turn up in another.
  const [text, setText, forgetSent] = useUnsentText(`instruction:${panel.host.result.id}`);
  // Only the trimmed text is sent, and blanks alone leave the button disabled.
  const instruction = text.trim();
  // Gets the raw text as it stood at the click, not the trimmed instruction, since that is the
  // form in which the unsent text is held. It runs after a successful send and on cancel; a failed
  // send skips it, so the field stays open and the words are kept.
  const close = (done: string) => {
    forgetSent(done);
    panel.setInstructing(false);
  };
  return (
    <div className="space-y-2">
      <TextArea
        autoFocus
        rows={2}
        aria-label="Tell the room what to do"
        placeholder={`What should ${panel.host.leadName} do with this?`}
        maxLength={MAX_CARD_INSTRUCTION}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      <div className="flex gap-2">
        <Button
          size="sm"
          disabled={!instruction}
          pending={panel.work.isDoing('instruction')}
          onClick={() => void panel.dispatchCardAction({ instruction }).then((sent) => sent && close(text))}
        >
          Send to the room
        </Button>
        <Button size="sm" variant="quiet" onClick={() => close(text)}>
          Cancel
        </Button>
      </div>
    </div>
  );
}
