/*
 * Draws the steps that question the owner: role, goals and priorities, then the mission prompt and
 * the profile draft. The first three show answers passed in as props and report each change
 * upward, so a choice survives leaving the step. The mission and profile steps hold their text
 * locally and hand it over only on confirmation. Selecting and moving on are separate callbacks
 * throughout.
 */
import { ArrowDown, ArrowUp, Check, X } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Field } from '#renderer/ui/Field.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import {
  findUseCase,
  priorityLabel,
  ROLES,
  suggestedFor,
  USE_CASES,
  type UseCase,
} from '#shared/onboarding/index.ts';
import { customPriority } from '#shared/priorities.ts';
import { choiceStyles, ROWS, Step } from '#renderer/ui/Step.tsx';
import { IconTile, OnboardingIcon } from '../OnboardingIcon.tsx';

interface Moves {
  onContinue: () => void;
  onBack: () => void;
}

interface RoleStepProps {
  role: string | undefined;
  onSelect: (id: string) => void;
  onContinue: () => void;
  /**
   * Separate from onContinue, so that the parent can tell a skipped question from an answered one.
   */
  onSkip: () => void;
}

/**
 * Continue works without a role too, in which case role is still undefined. Tapping a role only
 * selects it and does not move on.
 */
export function RoleStep({ role, onSelect, onContinue, onSkip }: RoleStepProps) {
  return (
    <Step
      eyebrow="Let's set you up · Step 1"
      title="First — which best describes your work?"
      text="One tap. Knowing this up front lets us highlight the most relevant things Tavrin can do on the next screen, and tunes your language throughout."
      actions={
        <>
          <Button variant="quiet" onClick={onSkip}>
            Skip — infer my role
          </Button>
          <Button variant="accent" onClick={onContinue}>
            Continue
          </Button>
        </>
      }
    >
      <div className="grid grid-cols-3 gap-2">
        {ROLES.map(({ id, icon, label }) => (
          <button
            key={id}
            type="button"
            aria-pressed={id === role}
            onClick={() => onSelect(id)}
            className={cn(
              choiceStyles(id === role),
              'flex h-10 items-center gap-2 rounded-full px-4 font-medium',
            )}
          >
            {id === role ? <Check /> : <OnboardingIcon name={icon} />}
            {label}
          </button>
        ))}
      </div>
    </Step>
  );
}

type GoalsStepProps = Moves & { role: string | undefined; goals: string[]; onToggle: (id: string) => void };

/**
 * Lists the full gallery whatever the role; the role only decides which cards are marked as
 * suggestions. Continue is not tied to a choice, so goals may be empty.
 */
export function GoalsStep({ role, goals, onToggle, onContinue, onBack }: GoalsStepProps) {
  return (
    <Step
      title="What should Tavrin take on?"
      text="Pick as many as you like. You will put them in order next."
      onBack={onBack}
      actions={
        <Button variant="accent" onClick={onContinue}>
          Continue
        </Button>
      }
    >
      <div className="grid grid-cols-2 gap-2">
        {USE_CASES.map((u) => (
          <UseCaseCard
            key={u.id}
            u={u}
            isSel={goals.includes(u.id)}
            isSuggested={suggestedFor(role).includes(u.id)}
            featured={u.pack !== undefined}
            onToggle={onToggle}
          />
        ))}
      </div>
    </Step>
  );
}

interface UseCaseCardProps {
  u: UseCase;
  isSel: boolean;
  isSuggested: boolean;
  /**
   * True for use cases that come with a pack.
   */
  featured: boolean;
  onToggle: (id: string) => void;
}

function UseCaseCard({ u, isSel, isSuggested, featured, onToggle }: UseCaseCardProps) {
  // One tag at most: a card that is both featured and suggested says "ready-made". Selected cards
  // show no tag, as the check mark takes over.
  const tag = featured ? 'ready-made' : isSuggested && 'for you';
  return (
    <button
      type="button"
      aria-pressed={isSel}
      onClick={() => onToggle(u.id)}
      className={cn(
        choiceStyles(isSel),
        'relative mt-1 flex items-center gap-2.5 px-2.5 py-3',
        featured && !isSel && 'border-accent-ink/45',
      )}
    >
      <IconTile name={u.icon} className={cn(isSel && 'bg-accent text-accent-on')}>
        {isSel ? <Check /> : undefined}
      </IconTile>
      <span>
        <span className="block font-medium">{u.label}</span>
        <span className="block text-small text-ink-2">{u.desc}</span>
      </span>
      {!isSel && tag && (
        <Pill className={cn('absolute -top-2 right-2 h-4', featured && 'bg-accent-tint text-accent-ink')}>
          {tag}
        </Pill>
      )}
    </button>
  );
}

type PrioritiesStepProps = Moves & { priorities: string[]; onChange: (priorities: string[]) => void };

/**
 * Orders the priorities and lets the owner add some in their own words. The list lives with the
 * parent: each move, removal or addition passes a whole new array to onChange.
 */
export function PrioritiesStep({ priorities, onChange, onContinue, onBack }: PrioritiesStepProps) {
  // The text being typed, which is not part of the ranking until addOwn runs.
  const [own, setOwn] = useState('');
  // The highest-ranked entry with a pack, which need not be the first entry. In a ranking of a
  // custom entry, then two with packs, the second is named in the text, and swapping those two
  // changes the name.
  const program = priorities.find((id) => findUseCase(id)?.pack);
  // The target position counts in the list without the moved id. Moving a in [a, b, c] to 1 first
  // leaves [b, c], then inserts at 1 to give [b, a, c]. The buttons are disabled at both ends, so
  // the position stays within the list.
  const move = (id: string, to: number) =>
    onChange(priorities.filter((other) => other !== id).toSpliced(to, 0, id));
  function addOwn() {
    // Blank text adds nothing. The Set drops an entry that is already ranked, which also keeps the
    // ids unique as list keys.
    if (own.trim()) onChange([...new Set([...priorities, customPriority(own)])]);
    setOwn('');
  }
  return (
    <Step
      title="What matters most?"
      text={
        program
          ? `Put the most important first. Tavrin sets up one ready-made program now: “${priorityLabel(program)}”.`
          : 'Put the most important first. Your first workflow is built around it.'
      }
      onBack={onBack}
      actions={
        <Button
          variant="accent"
          onClick={() => {
            // Text that was typed but not added still counts. It has to go in before moving on,
            // since the flow's reducer takes the mission from the ranking when this step is left,
            // and an entry that is alone in the list becomes that mission.
            addOwn();
            onContinue();
          }}
        >
          Continue
        </Button>
      }
    >
      {priorities.length > 0 && (
        <ol className={ROWS}>
          {priorities.map((id, at) => {
            // Also goes into the labels of the three buttons, so that a screen reader can tell the
            // rows apart.
            const label = priorityLabel(id);
            return (
              <li key={id} className="flex items-center gap-1 py-2">
                <span className="w-5 shrink-0 text-ui text-ink-2 tabular-nums">{at + 1}</span>
                <IconTile name={findUseCase(id)?.icon ?? 'sparkles'} />
                <span className="ml-2 flex-1 font-medium wrap-anywhere">{label}</span>
                <IconButton
                  icon={ArrowUp}
                  label={`Move up: ${label}`}
                  disabled={at === 0}
                  onClick={() => move(id, at - 1)}
                />
                <IconButton
                  icon={ArrowDown}
                  label={`Move down: ${label}`}
                  disabled={at === priorities.length - 1}
                  onClick={() => move(id, at + 1)}
                />
                <IconButton
                  icon={X}
                  label={`Remove: ${label}`}
                  onClick={() => onChange(priorities.toSpliced(at, 1))}
                />
              </li>
            );
          })}
        </ol>
      )}
      <form
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page. The form is
          // there so that Enter in the input adds the entry, just as the button does.
          event.preventDefault();
          addOwn();
        }}
      >
        <Field label="Add your own">
          <div className="flex gap-2">
            <Input
              maxLength={200}
              placeholder="e.g. Follow up on open quotes"
              value={own}
              onChange={(event) => setOwn(event.target.value)}
            />
            <Button type="submit" disabled={!own.trim()}>
              Add
            </Button>
          </div>
        </Field>
      </form>
    </Step>
  );
}

/**
 * A click on one replaces whatever is in the mission field, and the text can still be edited
 * afterwards.
 */
const MISSION_EXAMPLES = ['Prep my Monday exec brief', 'Track my competitors', 'Watch my stocks'];

interface MissionPromptStepProps {
  initialContextInput?: string;
  initialMissionIntent?: string;
  onContinue: (answer: { contextInput: string; missionIntent: string }) => void;
}

/**
 * Asks for everything in one screen, for the flow without role and goals. Only the mission is
 * required; the line about the owner may stay empty.
 */
export function MissionPromptStep({
  initialContextInput = '',
  initialMissionIntent = '',
  onContinue,
}: MissionPromptStepProps) {
  // The initial values are read on mount only. They let the owner find their earlier answer when
  // coming back to this step.
  const [context, setContext] = useState(initialContextInput);
  const [mission, setMission] = useState(initialMissionIntent);
  // Trimmed on each render, so a mission of spaces alone counts as empty and keeps Continue
  // disabled, while the fields show the text as typed.
  const answer = { contextInput: context.trim(), missionIntent: mission.trim() };
  return (
    <Step
      title="Let's set you up"
      text="Tell me a little about you and what you want to accomplish first. I'll handle the rest."
      actions={
        <Button variant="accent" disabled={!answer.missionIntent} onClick={() => onContinue(answer)}>
          Continue
        </Button>
      }
    >
      <Field
        label="Tell me about yourself"
        hint="Optional — but helps me research your company and tailor the kit."
      >
        <Input
          autoFocus
          placeholder="e.g. Owner of Lindqvist Signworks"
          value={context}
          onChange={(event) => setContext(event.target.value)}
        />
      </Field>
      <Field label="What do you want to do first?">
        <TextArea
          placeholder="e.g. Prep my Monday exec brief"
          value={mission}
          onChange={(event) => setMission(event.target.value)}
        />
      </Field>
      <div className="flex flex-wrap gap-2">
        {MISSION_EXAMPLES.map((example) => (
          <Button key={example} size="sm" onClick={() => setMission(example)}>
            {example}
          </Button>
        ))}
      </div>
    </Step>
  );
}

/**
 * Shows the drafted profile for correction. The draft is copied into local state on mount, and
 * nothing is reported until the owner confirms.
 */
export function ProfileStep({
  initialText,
  isSaving,
  onConfirm,
}: {
  initialText: string;
  isSaving: boolean;
  /**
   * Gets the text exactly as it stands in the field, untrimmed, and empty if the owner has cleared
   * it.
   */
  onConfirm: (text: string) => void;
}) {
  const [text, setText] = useState(initialText);
  return (
    <Step
      eyebrow="One more thing · Your profile"
      title={
        <>
          Here's what I learned — does this look right? <Pill className="align-middle">draft</Pill>
        </>
      }
      text={
        <>
          This becomes your <b className="font-medium text-ink">profile</b> — Tavrin keeps it in context for
          everything it does. Edit it however you like, add anything I missed, or trim what's off.
        </>
      }
      actions={
        <Button variant="accent" pending={isSaving} onClick={() => onConfirm(text)}>
          {isSaving ? 'Saving…' : 'Looks right — save profile'}
        </Button>
      }
    >
      <Field
        label="About you"
        hint={
          <>
            Write it in your own words — a short paragraph is perfect. You can edit it anytime under{' '}
            <b className="font-medium">Knowledge → About you</b>.
          </>
        }
      >
        <TextArea autoFocus rows={7} value={text} onChange={(event) => setText(event.target.value)} />
      </Field>
    </Step>
  );
}
