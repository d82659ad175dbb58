/*
 * Draws the first three stages of a set-up wizard: a comparison, a list of building blocks and a
 * choice of role. The components hold no state; they map constant or passed-in data to markup and
 * report back through callbacks. The first two move on by a button, while in the third pressing a
 * role is itself the step forward.
 */
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { countOf } from '#shared/countOf.ts';
import { choiceStyles, ROWS, Step } from '#renderer/ui/Step.tsx';
import { IconTile } from '../OnboardingIcon.tsx';
import type { RolePreset } from './rolePresets.ts';

/**
 * The two entries fill the two columns of WelcomeStep in this order. Titles and steps double as
 * React keys, so titles must differ from each other, and so must the steps within one entry. An
 * entry without isBetter yields undefined when destructured and gets the plain bg-well background.
 */
const WAYS = [
  {
    title: 'Today',
    badge: '4 hours, every week',
    steps: [
      'Dig through mail and files',
      'Copy figures into a sheet',
      'Write it all up',
      'Chase the follow-ups',
    ],
  },
  {
    title: 'With Tavrin',
    badge: '15 minutes',
    steps: [
      'An agent gathers the facts',
      'It drafts the brief',
      'You read and correct it',
      'You approve what is sent',
    ],
    isBetter: true,
  },
];

/**
 * Takes no onBack, as nothing comes before this stage.
 */
export const WelcomeStep = ({ onNext }: { onNext: () => void }) => (
  <Step
    title="Your AI-powered operations team"
    text="Tavrin is your AI operating system for recurring business work. Build workflows that gather context, make decisions, and produce share-ready deliverables — briefs, decks, spreadsheets, and follow-up emails — while you focus on what matters."
    actions={
      <Button variant="accent" onClick={onNext}>
        See how it works
      </Button>
    }
  >
    <div className="grid grid-cols-2 gap-3">
      {WAYS.map(({ title, badge, steps, isBetter }) => (
        <div key={title} className={cn('rounded-2 p-4', isBetter ? 'bg-accent-tint' : 'bg-well')}>
          <h2 className="text-title">{title}</h2>
          <ol className="my-3 grid list-inside list-decimal gap-1 text-ui">
            {steps.map((step) => (
              <li key={step}>{step}</li>
            ))}
          </ol>
          <Pill className="bg-sheet text-ink">{badge}</Pill>
        </div>
      ))}
    </div>
  </Step>
);

// prettier-ignore
const BUILDING_BLOCKS = [
  { icon: 'agent', name: 'Agents', oneLiner: 'Do the work, each in a role of its own.', analogy: 'Like the people on your team.' },
  { icon: 'workflow', name: 'Workflows', oneLiner: 'A recurring job, written down once.', analogy: 'Like a checklist that runs itself.' },
  { icon: 'plug', name: 'Connections', oneLiner: 'Let agents reach your mail, files and tools.', analogy: 'Like the keys to the office.' },
  { icon: 'book', name: 'Knowledge', oneLiner: 'What agents know about your business.', analogy: 'Like the company handbook.' },
  { icon: 'checklist', name: 'Guidelines', oneLiner: 'The rules that every agent keeps to.', analogy: 'Like your house style.' },
];

/**
 * The text says five, written out by hand, so it has to change along with BUILDING_BLOCKS when an
 * entry is added or removed. Names serve as React keys and must stay unique.
 */
export const ConceptsStep = ({ onNext, onBack }: { onNext: () => void; onBack: () => void }) => (
  <Step
    title="How It Works"
    text="Five building blocks that turn manual operations into repeatable workflows."
    onBack={onBack}
    actions={
      <Button variant="accent" onClick={onNext}>
        Let's set up your workspace
      </Button>
    }
  >
    <ul className={ROWS}>
      {BUILDING_BLOCKS.map(({ icon, name, oneLiner, analogy }) => (
        <li key={name} className="flex items-center gap-3 py-2.5 text-ui">
          <IconTile name={icon} />
          <span className="w-24 font-medium">{name}</span>
          <span>
            {oneLiner}
            <i className="block text-small text-ink-2">{analogy}</i>
          </span>
        </li>
      ))}
    </ul>
  </Step>
);

interface RoleSelectStepProps {
  presets: RolePreset[];
  /**
   * Called with the whole preset at the first press; there is no separate confirmation.
   */
  onSelect: (preset: RolePreset) => void;
  onBack: () => void;
}

export const RoleSelectStep = ({ presets, onSelect, onBack }: RoleSelectStepProps) => (
  <Step
    title="What's your role?"
    text="We'll set up agents, workflows, and guidelines tailored to your work. You can customize everything later."
    onBack={onBack}
    actions={<span />}
  >
    <div className="grid gap-2">
      {presets.map((preset) => {
        // The id 'custom' marks the empty preset: it gets a dashed border and a fainter icon and
        // shows no counts. Renaming that id in the presets alone would make it look like the rest.
        const isCustom = preset.id === 'custom';
        // Object.entries keeps the order written here, so the pills read agent, workflow,
        // guideline. Each list is reduced to its length, and an empty one gives no pill: a preset
        // with one agent, no playbook and one guideline shows two pills.
        const counts = Object.entries({
          agent: preset.agents,
          workflow: preset.playbooks,
          guideline: preset.guidelines,
        });
        return (
          <button
            key={preset.id}
            type="button"
            onClick={() => onSelect(preset)}
            className={cn(choiceStyles(), 'flex items-center gap-1 p-2', isCustom && 'border-dashed')}
          >
            <IconTile name={preset.icon} className={cn('mr-1.5', isCustom && 'text-ink-3')} />
            <span className="flex-1">
              <span className="block font-medium">{preset.name}</span>
              <span className="block text-small text-ink-2">{preset.description}</span>
            </span>
            {!isCustom &&
              counts.map(
                ([noun, { length }]) => length > 0 && <Pill key={noun}>{countOf(length, noun)}</Pill>,
              )}
          </button>
        );
      })}
    </div>
  </Step>
);
