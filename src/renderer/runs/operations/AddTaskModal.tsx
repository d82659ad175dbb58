/*
 * Shows the dialog in which the owner describes a task, may pick an agent and skills, and starts
 * it as a run. The trimmed description is both the prompt and the source of a title when none is
 * typed. A successful start has two sets of effects: those that must happen in any case hang on
 * the mutation, those that concern the open dialog hang on the single call. The two pickers hold
 * no choice of their own and report changes to the dialog.
 */
import { useState } from 'react';
import { Link } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { countOf } from '#shared/countOf.ts';
import { DEFAULT_ASSISTANT_AGENT_ID, DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';
import { useRefreshRuns } from '../useRefreshRuns.ts';

/**
 * Both limits apply, the words first and then the characters.
 */
const TITLE_WORDS = 6;
const TITLE_CHARS = 60;
const SKILLS = '/knowledge?view=skills';

/**
 * Takes the first words of the prompt and turns line breaks and runs of spaces into single spaces.
 * "Summarise the open invoices of last month for me" becomes "Summarise the open invoices of
 * last…". A blank prompt gives "Quick task", which the empty form shows as its placeholder.
 */
export function deriveTitle(prompt: string): string {
  const words = prompt.match(/\S+/g);
  if (!words) return 'Quick task';
  const title = words.slice(0, TITLE_WORDS).join(' ').slice(0, TITLE_CHARS).trimEnd();
  // The ellipsis stands for words left out. A single word of 80 characters is cut to 60 and gets
  // none.
  return words.length > TITLE_WORDS ? `${title}…` : title;
}

/**
 * After a successful start onClose is called before onStarted.
 */
interface AddTaskModalProps {
  workspaceId: string;
  onClose: () => void;
  onStarted: () => void;
}

/** Has an agent do something once, now. */
export function AddTaskModal({ workspaceId, onClose, onStarted }: AddTaskModalProps) {
  const refreshRuns = useRefreshRuns();
  // The empty default lets the agent field appear while the list is loading, with the built-in
  // assistant as its only option. The skills below have no default, so their picker waits for the
  // data.
  const { data: agents = [] } = api.agents.list.useQuery({ workspaceId });
  const { data: skills } = api.skills.list.useQuery({ workspaceId });
  // Only the description goes through useUnsentText. Title, agent and skills are plain state and
  // are lost when the dialog unmounts.
  const [goal, setGoal, forgetSent] = useUnsentText('task');
  const [title, setTitle] = useState('');
  const [agentId, setAgentId] = useState(DEFAULT_ASSISTANT_AGENT_ID);
  const [skillIds, setSkillIds] = useState<string[]>([]);
  // An empty prompt disables the start button, so a description of mere spaces cannot be sent.
  const prompt = goal.trim();
  // These callbacks run even if the dialog has been closed before the reply, so the draft is
  // cleared and the lists refreshed all the same. forgetSent is given the prompt that was sent,
  // not what the field holds by then.
  const dispatch = api.todos.dispatchQuickNow.useMutation({
    onSuccess(_run, { prompt: sent }) {
      forgetSent(sent);
      refreshRuns();
      toast.success('Task running');
    },
    onError: toastError,
  });
  // A title of mere spaces counts as none. TanStack Query does not call the callbacks passed to
  // mutate once the component has unmounted, which is what the inner onSuccess relies on.
  const runOnce = () =>
    dispatch.mutate(
      {
        workspaceId,
        title: title.trim() || deriveTitle(prompt),
        prompt,
        agentId,
        outputDestination: 'brief_card',
        quickTaskSkillIds: skillIds,
      },
      {
        // Not for an owner who has closed this meanwhile, and may have opened it again.
        onSuccess() {
          onClose();
          onStarted();
        },
      },
    );
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Run a task once"
      description="An agent starts on it now. The result appears among your briefings."
      actions={
        <>
          <Button variant="accent" disabled={!prompt} pending={dispatch.isPending} onClick={runOnce}>
            Run once
          </Button>
          <Button variant="quiet" onClick={onClose}>
            Cancel
          </Button>
        </>
      }
    >
      <div className="grid gap-4">
        <Field label="What should be done?">
          <TextArea value={goal} onChange={(event) => setGoal(event.target.value)} />
        </Field>
        <Field label="Title (optional)">
          <Input
            placeholder={deriveTitle(prompt)}
            value={title}
            onChange={(event) => setTitle(event.target.value)}
          />
        </Field>
        <AgentPicker
          {...{ agentId, setAgentId }}
          activeAgents={agents.filter(({ status }) => status === 'active')}
        />
        {skills && (
          <SkillGuidancePicker
            skills={skills}
            selectedSkillIds={skillIds}
            setSelectedSkillIds={setSkillIds}
          />
        )}
      </div>
    </Dialog>
  );
}

interface AgentPickerProps {
  agentId: string;
  setAgentId: (id: string) => void;
  activeAgents: readonly { id: string; name: string }[];
}

/**
 * The built-in assistant is put in front of the list here, so it can be chosen even when no agent
 * is active. Filtering out the inactive ones is the caller's part.
 */
const AgentPicker = ({ agentId, setAgentId, activeAgents }: AgentPickerProps) => (
  <Field
    label="Who handles this"
    hint={`Defaults to the built-in ${DEFAULT_ASSISTANT_AGENT_NAME}. Pick a specific one if you've set it up.`}
  >
    <Select
      placeholder="Choose an agent..."
      options={[
        { value: DEFAULT_ASSISTANT_AGENT_ID, label: `${DEFAULT_ASSISTANT_AGENT_NAME} (default)` },
        ...activeAgents.map(({ id, name }) => ({ value: id, label: name })),
      ]}
      value={agentId}
      onValueChange={setAgentId}
    />
  </Field>
);

/**
 * The selection belongs to the dialog, which sends it with the task.
 */
interface SkillGuidancePickerProps {
  skills: readonly { id: string; name: string; description?: string | null }[];
  selectedSkillIds: string[];
  setSelectedSkillIds: (ids: string[]) => void;
}

/**
 * Each change hands a new array to the parent. Ticked ids are added at the end, so they stand in
 * the order of ticking: with "a" and "b" chosen, ticking "c" gives a, b, c, and unticking "a" then
 * leaves b, c. The count stays below the disclosure so that it can be read while that is closed.
 */
function SkillGuidancePicker({
  skills,
  selectedSkillIds: chosen,
  setSelectedSkillIds,
}: SkillGuidancePickerProps) {
  // Both wordings at the foot lead to the same page; which one appears depends on whether there
  // are skills yet.
  const link = (text: string) => (
    <Link to={SKILLS} className="rounded-1 text-accent-ink underline">
      {text}
    </Link>
  );
  return (
    <div className="text-ui">
      <Disclosure label="Guide with skills" contentClassName="grid gap-2">
        <p className="text-small text-ink-3">
          {
            "Attach saved skills to steer how the task is done — each one's steps are added to the agent's instructions."
          }
        </p>
        <div className="-m-1 grid max-h-44 gap-2 overflow-auto p-1 empty:hidden">
          {skills.map(({ id, name, description }) => (
            <Checkbox
              key={id}
              label={
                <>
                  {name}
                  {description && <span className="line-clamp-2 text-small text-ink-2">{description}</span>}
                </>
              }
              checked={chosen.includes(id)}
              onCheckedChange={(on) =>
                setSelectedSkillIds(on ? [...chosen, id] : chosen.filter((other) => other !== id))
              }
            />
          ))}
        </div>
        <p>{skills.length > 0 ? link('Manage skills →') : <>{link('Create a skill')} to reuse it here.</>}</p>
      </Disclosure>
      {chosen.length > 0 && (
        <p className="mt-1 text-small text-ink-2">{countOf(chosen.length, 'skill')} attached.</p>
      )}
    </div>
  );
}
