/*
 * Draws a two-way switch between doing work now and setting it up for repetition. It holds no
 * state: the parent passes the mode and must store what onChange reports, or the choice does not
 * move.
 */
import { Hammer, Play, type LucideIcon } from 'lucide-react';
import { useId } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { Tooltip } from '#renderer/ui/Tooltip.tsx';

/** Done now by an agent, or set up to be done again and again. */
export type ComposeMode = 'run' | 'build';

interface ComposeModeToggleProps {
  mode: ComposeMode;
  onChange: (mode: ComposeMode) => void;
  /**
   * Changes only the visible word of the first option; its value stays "run" and its hint the
   * same.
   */
  runLabel?: string;
}

export function ComposeModeToggle({ mode, onChange, runLabel = 'Run' }: ComposeModeToggleProps) {
  // A generated name keeps two switches on one page from unchecking each other.
  const name = useId();
  // Builds both options alike. The input is visually hidden but still takes focus, which the label
  // shows as an outline.
  const option = (value: ComposeMode, Icon: LucideIcon, label: string, hint: string) => (
    <Tooltip text={hint}>
      <label
        className={cn(
          'flex h-6.5 items-center gap-1.5 rounded-2 px-2.5 text-ui font-medium whitespace-nowrap select-none has-focus-visible:outline-2 has-focus-visible:outline-focus',
          value === mode ? 'bg-sheet shadow-1' : 'text-ink-2 hover:text-ink',
          value === mode && (value === 'run' ? 'text-accent-ink' : 'text-running-ink'),
        )}
      >
        <input
          type="radio"
          name={name}
          checked={value === mode}
          onChange={() => onChange(value)}
          className="sr-only"
        />
        <Icon className="size-3.5!" />
        {label}
      </label>
    </Tooltip>
  );
  return (
    <div role="radiogroup" aria-label="Compose mode" className="flex shrink-0 rounded-2 bg-well p-0.75">
      {option('run', Play, runLabel, 'Do the work now, live')}
      {option('build', Hammer, 'Build', 'Set up a reusable, schedulable process')}
    </div>
  );
}
