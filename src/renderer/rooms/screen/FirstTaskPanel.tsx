import { useEffect, useRef } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { ProgramSources } from '../wall/ProgramSources.tsx';
import { useRoom } from './roomContext.ts';
import type { RoomFirstTask } from './useFirstTask.ts';

const MAX_TASK_CHARS = 4000;

/** What the room is to begin with, and what it reads for that. */
export function FirstTaskPanel({ firstTask }: { firstTask: RoomFirstTask }) {
  const { program, programId } = useRoom();
  const { task, setTask, sourceReady, isBusy } = firstTask;
  const contract = program.workContract;
  const panel = useRef<HTMLElement>(null);
  useEffect(() => {
    panel.current?.scrollIntoView({ block: 'center', behavior: 'smooth' });
    // The button that opens it may stand on the other side of the room.
    panel.current?.focus({ preventScroll: true });
  }, []);
  return (
    <section
      ref={panel}
      tabIndex={-1}
      aria-label="First task"
      className="mx-5 my-3 grid gap-3 rounded-3 border border-line bg-well p-4"
    >
      <h2 className="text-title">{contract?.firstTask.title ?? 'First task'}</h2>
      {contract ? (
        <ProgramSources programId={programId} sourceKey={contract.sourceKey} />
      ) : (
        <TextArea
          aria-label="What the room should do"
          rows={3}
          maxLength={MAX_TASK_CHARS}
          value={task}
          onChange={(event) => setTask(event.target.value)}
        />
      )}
      <p className="text-ui text-ink-2">
        {sourceReady
          ? 'The room prepares results for you to review. It sends nothing.'
          : `The room can start once it may read ${contract?.sourceLabel ?? 'its source'}.`}
      </p>
      <div className="flex gap-2">
        <Button
          variant="accent"
          size="sm"
          pending={isBusy}
          disabled={!sourceReady || task.trim() === ''}
          onClick={() => firstTask.runFirstTask()}
        >
          Start
        </Button>
        <Button variant="quiet" size="sm" onClick={() => firstTask.setOpen(false)}>
          Not now
        </Button>
      </div>
    </section>
  );
}
