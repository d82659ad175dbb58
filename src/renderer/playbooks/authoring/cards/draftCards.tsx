/*
 * Draws the cards on which a draft waits for a person: a stalled drafting, open compile questions,
 * and the chip that opens a result preview. Decisions leave through callback props, apart from the
 * link to the connection settings, and the text being typed in Answer is the only state held here.
 * CompileQuestionCard passes its handlers on to one Answer per question, which picks among three
 * forms by looking at the question.
 */
import {
  ArrowUpRight,
  ChevronRight,
  FileText,
  MessageSquare,
  Plus,
  RotateCw,
  TriangleAlert,
  X,
} from 'lucide-react';
import { useState } from 'react';
import { Link } from 'react-router';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import {
  asksForConnection,
  COMPILE_BLOCKED_QUESTION_ID,
  type CompileQuestion,
} from '#shared/schemas/compileQuestion.ts';
import type { OutputPreview } from '#shared/schemas/planView.ts';
import type { DraftingStall } from '../session/derivations.ts';
import { CardActions, StopCard } from './StopCard.tsx';

export const CONNECTIONS_SETTINGS = '/settings?section=connections';

/**
 * The callbacks carry no event id, so the caller has to know which stall it is showing.
 */
interface DraftingStallCardProps extends Omit<DraftingStall, 'eventId'> {
  onRetry: () => void;
  onAddStepManually: () => void;
  onDismiss: () => void;
}

export function DraftingStallCard({ diagnosis, attemptCount, escapeHatch, ...on }: DraftingStallCardProps) {
  // This one value reshapes the row of actions. When stuck, manual entry becomes the accented
  // button and retry steps back to a quiet "Try again anyway"; otherwise an outlined "Try again"
  // stands alone.
  const isStuck = escapeHatch === 'manual_step_entry';
  return (
    <StopCard
      icon={TriangleAlert}
      title="Drafting failed"
      tone="failed"
      corner={<IconButton icon={X} label="Dismiss" className="-m-1" onClick={on.onDismiss} />}
    >
      <p>
        {diagnosis}
        {attemptCount > 1 && ` (${attemptCount} attempts)`}
      </p>
      <CardActions>
        {isStuck && (
          <Button size="sm" variant="accent" onClick={on.onAddStepManually}>
            <Plus />
            Add step manually
          </Button>
        )}
        <Button size="sm" variant={isStuck ? 'quiet' : 'outline'} onClick={on.onRetry}>
          <RotateCw />
          {isStuck ? 'Try again anyway' : 'Try again'}
        </Button>
      </CardActions>
    </StopCard>
  );
}

/**
 * When options are present they take precedence over the other ways to answer, including suggested
 * values.
 */
type DisplayQuestion = CompileQuestion & { options?: string[] };

interface QuestionHandlers {
  isRecompileSemanticPending: boolean;
  onAnswer: (question: CompileQuestion, value: string) => void;
  onRecompileSemantic: () => void;
  /** Leads into the conversation. */
  onTellPlanner: (text: string) => void;
}

/**
 * The index keeps keys distinct when two questions share an id: two with id "a" become "a:0" and
 * "a:1". Typed text therefore belongs to a question's place as well as to its id.
 */
const compileQuestionRowKey = ({ id }: CompileQuestion, index: number) => `${id}:${index}`;
/**
 * The id alone decides, so such a question goes to the planner even if its target names a tool and
 * a field.
 */
const isSystemCompileQuestion = ({ id }: CompileQuestion) => id === COMPILE_BLOCKED_QUESTION_ID;
/** A typed answer fills one field of a tool. */
const isAnswerableCompileQuestion = ({ target }: CompileQuestion) =>
  Boolean(target?.toolName && target.field);

export function CompileQuestionCard({
  questions,
  ...handlers
}: QuestionHandlers & { questions: DisplayQuestion[] }) {
  const { length } = questions;
  return (
    <StopCard
      icon={MessageSquare}
      title={length === 1 ? '1 question needs your answer' : `${length} questions need your answers`}
    >
      {questions.map((question, index) => (
        <div key={compileQuestionRowKey(question, index)} className="grid grid-cols-1 gap-1.5">
          <p>{question.prompt}</p>
          <Answer question={question} {...handlers} />
        </div>
      ))}
    </StopCard>
  );
}

/**
 * The cases are tried in order: fixed options, then questions that cannot be answered by value,
 * then suggestions with a free text field. The first two return early, so the typed form can rely
 * on a target with both tool and field.
 */
function Answer({
  question,
  onAnswer,
  onTellPlanner,
  ...recompile
}: QuestionHandlers & { question: DisplayQuestion }) {
  // Stands above the early returns because a hook must run on every render, even for forms that
  // have no text field.
  const [typed, setTyped] = useState('');
  if (question.options) {
    return (
      <CardActions>
        {question.options.map((option) => (
          <Button key={option} size="sm" onClick={() => onAnswer(question, option)}>
            {option}
          </Button>
        ))}
      </CardActions>
    );
  }
  // A target with a tool but no field lands here as well, since there would be no place to put the
  // answer. The way out is the connection settings or the planner, with a recompile offered beside
  // either.
  if (isSystemCompileQuestion(question) || !isAnswerableCompileQuestion(question)) {
    return (
      <CardActions>
        {asksForConnection(question) ? (
          <Link to={CONNECTIONS_SETTINGS} className={buttonStyles({ size: 'sm' })}>
            <ArrowUpRight />
            Open connections
          </Link>
        ) : (
          <Button size="sm" onClick={() => onTellPlanner('')}>
            Tell the planner
          </Button>
        )}
        <Button
          size="sm"
          pending={recompile.isRecompileSemanticPending}
          onClick={recompile.onRecompileSemantic}
        >
          Try again
        </Button>
      </CardActions>
    );
  }
  // The trimmed text is what gets sent and what enables Save: "  5 " goes out as "5", and blanks
  // alone count as no answer.
  const answer = typed.trim();
  return (
    <>
      {question.suggestedValues && (
        <CardActions>
          {question.suggestedValues.map(({ value, label, description }) => (
            <Button key={value} size="sm" title={description} onClick={() => onAnswer(question, value)}>
              {label}
            </Button>
          ))}
        </CardActions>
      )}
      <form
        className="flex gap-1.5"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          // Repeats the button's condition, so a blank answer is stopped however the submit event
          // was raised.
          if (!answer) return;
          onAnswer(question, answer);
          // Clears at once, since onAnswer returns nothing to wait for.
          setTyped('');
        }}
      >
        <Input
          aria-label={question.prompt}
          placeholder="Type an answer…"
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
        <Button type="submit" disabled={!answer}>
          Save
        </Button>
      </form>
    </>
  );
}

/**
 * Destinations that are not listed are described as saved to the workspace.
 */
const DELIVERIES = new Map([
  ['email', 'Sent by email'],
  ['slack', 'Posted to Slack'],
]);

export function AuthoringArtifactChip({
  preview,
  onOpen,
}: {
  preview: OutputPreview | undefined;
  onOpen: () => void;
}) {
  // One test covers both a missing preview and one of another kind, and it must come before
  // payload is read.
  if (preview?.kind !== 'preview') return null;
  // A description of blanks alone trims to nothing and gives way to the general title, so the chip
  // is never left without one.
  const { description, destination } = preview.payload;
  return (
    <button
      type="button"
      onClick={onOpen}
      className="flex items-center gap-2.5 rounded-3 border border-line-2 px-3 py-2 text-left hover:bg-hover"
    >
      <FileText className="text-ink-2" />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-semibold">{description.trim() || 'Your result preview'}</span>
        <span className="block truncate text-small text-ink-2">
          {DELIVERIES.get(destination) ?? 'Saved to your workspace'} · open to preview
        </span>
      </span>
      <span className="flex items-center font-medium">
        Open
        <ChevronRight className="size-3.5!" />
      </span>
    </button>
  );
}
