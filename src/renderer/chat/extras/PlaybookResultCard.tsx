import { CircleCheck, Clock, ExternalLink, Play } from 'lucide-react';
import { useNavigate } from 'react-router';
import { isRecord } from '#shared/isRecord.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';

/** A workflow that an agent proposes. */
interface PlaybookResult {
  /** There once it is stored. */
  id?: string;
  name: string;
  description: string;
  trigger: string;
  steps: string[];
  /** Names of the connections that it needs. */
  connections: string[];
}

const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string');

export const isPlaybookResult = (value: unknown): value is PlaybookResult =>
  isRecord(value) &&
  [value.name, value.description, value.trigger].every((text) => typeof text === 'string') &&
  isTexts(value.steps) &&
  isTexts(value.connections);

export function PlaybookResultCard({ result }: { result: PlaybookResult }) {
  const navigate = useNavigate();
  const { id, name, description, trigger, steps, connections } = result;
  const editor = id
    ? `/playbooks/${encodeURIComponent(id)}`
    : `/playbooks/new?${new URLSearchParams({ goal: `${name}: ${description}` }).toString()}`;
  return (
    <section className="mt-2 space-y-2 rounded-3 border border-line bg-well p-4 text-ui">
      <header>
        <h3 className="flex items-center gap-2 text-title">
          <CircleCheck className="text-done-ink" />
          {name}
        </h3>
        <p className="text-ink-2">{description}</p>
      </header>
      <p className="flex items-center gap-2">
        <Clock className="size-3.5! text-ink-3" />
        <span className="text-ink-3">Trigger:</span> {trigger}
      </p>
      <div>
        <h4 className="font-medium">Workflow Steps</h4>
        <ol>
          {steps.map((step, index) => (
            // The steps of a proposal never change.
            // eslint-disable-next-line react/no-array-index-key
            <li key={index} className="flex gap-2 py-0.5">
              <span className="text-ink-3">{index + 1}.</span>
              {step}
            </li>
          ))}
        </ol>
      </div>
      {connections.length > 0 && (
        <p className="flex flex-wrap items-center gap-1.5">
          <span className="text-ink-3">Required:</span>
          {connections.map((connection) => (
            <Pill key={connection} className="border border-line-2 bg-transparent">
              {connection}
            </Pill>
          ))}
        </p>
      )}
      <footer className="flex gap-2 pt-1">
        <Button variant="accent" size="sm" onClick={() => void navigate(editor)}>
          <ExternalLink />
          Open in Editor
        </Button>
        {id && (
          <Button size="sm" onClick={() => void navigate(`${editor}?run=true`)}>
            <Play />
            Test
          </Button>
        )}
      </footer>
    </section>
  );
}
