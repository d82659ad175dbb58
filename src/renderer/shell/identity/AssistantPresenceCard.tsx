/*
 * Opens a popover from a face and shows in it how an agent, or the built-in assistant, looks and
 * answers. Each of the two has a component that loads its record and owns its mutation; both show
 * a placeholder until the data is there and then hand it to one shared form. The form knows
 * nothing of where it is saved: it passes changed fields up, and the invalidated query brings the
 * saved values back down as props.
 */
import { useState, type ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Popover } from '#renderer/ui/Popover.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { SettingFeedback } from '#renderer/ui/SettingFeedback.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { useCommittedText } from '#renderer/ui/useCommittedText.ts';
import type { AgentRecord } from '#shared/schemas/agent.ts';
import { api } from '../procedures/index.ts';
import { AvatarPicker } from './AvatarPicker.tsx';

interface AssistantPresenceCardProps {
  /** Nobody: the built-in assistant. */
  agent: LightAgent | null;
  /** The face that opens it: one button. */
  children: ReactNode;
}

/** How an agent works for the owner, opened from its face. */
export function AssistantPresenceCard({ agent, children }: AssistantPresenceCardProps) {
  // Held here rather than in the popover, because Done inside the form has to close it as well.
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    <Popover
      label={agent ? `How ${agent.name} works` : 'How the assistant works'}
      trigger={children}
      open={open}
      onOpenChange={setOpen}
      className="w-80"
    >
      {agent ? (
        <AgentModeContent agent={agent} onDone={close} />
      ) : (
        <DefaultAssistantModeContent onDone={close} />
      )}
    </Popover>
  );
}

/** What a screen knows of an agent that it shows. */
interface LightAgent {
  /**
   * The id is what the full record is fetched by; the name fills the label and the placeholder
   * until then.
   */
  id: string;
  name: string;
}

interface AgentModeContentProps {
  agent: LightAgent;
  onDone: () => void;
}

/**
 * The form is keyed by the id, so another agent gets a fresh form and no half-typed text of the
 * previous one.
 */
function AgentModeContent({ agent: { id, name }, onDone }: AgentModeContentProps) {
  const utils = api.useUtils();
  const { data: agent } = api.agents.getById.useQuery({ id });
  // Every query about agents is invalidated, not just this record, since other screens show the
  // name and the face too. The promise is returned, so the mutation counts as pending until the
  // refetching is over.
  const saving = api.agents.update.useMutation({ onSuccess: () => utils.agents.invalidate() });
  // Without the record there is nothing to fill the fields with, and the form below relies on
  // having a persona.
  if (!agent) return <ModeLoading name={name} />;
  return (
    <ModeForm
      key={id}
      persona={agent}
      role={agent.role}
      saving={saving}
      onChange={(changes) => saving.mutate({ id, ...changes })}
      onDone={onDone}
    >
      <Switch
        label="Ask me before carrying out a plan"
        checked={agent.planApproval === 'require_approval'}
        onCheckedChange={(asks) => saving.mutate({ id, planApproval: asks ? 'require_approval' : 'auto' })}
      />
    </ModeForm>
  );
}

/**
 * There is a single assistant persona, so changes are sent without an id. It has no role and no
 * plan switch, and the form leaves both out.
 */
function DefaultAssistantModeContent({ onDone }: { onDone: () => void }) {
  const utils = api.useUtils();
  const { data: persona } = api.settings.getAssistantPersona.useQuery();
  // The persona is a setting of its own, so only that one query has to be fetched again.
  const saving = api.settings.setAssistantPersona.useMutation({
    onSuccess: () => utils.settings.getAssistantPersona.invalidate(),
  });
  if (!persona) return <ModeLoading />;
  return (
    <ModeForm
      persona={persona}
      saving={saving}
      onChange={(changes) => saving.mutate(changes)}
      onDone={onDone}
    />
  );
}

/** The shape of the form that is coming. */
function ModeLoading({ name }: { name?: string }) {
  // An agent's name is known beforehand and stands here at once; for the assistant a grey bar
  // takes its place. The hidden look of loading is told to screen readers by the status role and
  // its label.
  return (
    <div role="status" aria-busy="true" aria-label="Loading…" className="grid gap-3">
      <div className="flex items-center gap-2.5">
        <div className="size-7 animate-pulse rounded-full bg-line" />
        <div className="grid flex-1 gap-1.5">
          {name ? (
            <b className="truncate">{name}</b>
          ) : (
            <div className="h-2.25 w-1/2 animate-pulse rounded-1 bg-line" />
          )}
          <div className="h-2.25 w-1/3 animate-pulse rounded-1 bg-line" />
        </div>
      </div>
      {[0, 1, 2].map((block) => (
        <div key={block} className="h-8 animate-pulse rounded-2 bg-line" />
      ))}
    </div>
  );
}

/**
 * The part that agents and the built-in assistant have in common, which is what lets one form
 * serve both.
 */
type Persona = Pick<AgentRecord, 'name' | 'avatar' | 'writingStyle' | 'outputLength'>;

interface ModeFormProps {
  persona: Persona;
  role?: string;
  /**
   * The type is taken from the component that shows the feedback, so the mutation of either caller
   * fits as long as that component accepts it.
   */
  saving: Parameters<typeof SettingFeedback>[0]['mutation'];
  /** Saves at once. */
  onChange: (changes: Partial<Persona>) => void;
  onDone: () => void;
  /** Further settings. */
  children?: ReactNode;
}

/**
 * The constant assertion keeps each value a literal type instead of a plain string, so a choice
 * can be matched with `outputLength`.
 */
const lengths = [
  { value: 'concise', label: 'Short' },
  { value: 'standard', label: 'Normal' },
  { value: 'detailed', label: 'Detailed' },
] as const;

/** How someone who works for the owner looks and answers. */
function ModeForm({ persona, role, saving, onChange, onDone, children }: ModeFormProps) {
  // Each control reports just its own field. Choosing Detailed gives { outputLength: 'detailed' },
  // to which the agent's version adds the id, so saving one field does not send old values of the
  // others. The heading shows the name from the props and therefore changes only after saving.
  const name = useCommittedText(persona.name, (text) => onChange({ name: text }), { required: true });
  // Unlike the name, the style is not marked as required. The feedback at the foot counts the form
  // as dirty when either of the two texts is.
  const style = useCommittedText(persona.writingStyle, (writingStyle) => onChange({ writingStyle }));
  return (
    <div className="grid gap-3">
      <div className="flex items-center gap-2.5">
        <AvatarPicker
          avatar={persona.avatar}
          name={persona.name}
          onSelect={(avatar) => onChange({ avatar })}
        />
        <div className="min-w-0">
          <b className="block truncate">{persona.name}</b>
          {role && <span className="block truncate text-small text-ink-2">{role}</span>}
        </div>
      </div>
      <Field label="Name">
        <Input {...name.field} />
      </Field>
      <Field label="Answers">
        <Select
          options={lengths}
          value={persona.outputLength}
          onValueChange={(outputLength) => onChange({ outputLength })}
        />
      </Field>
      <Field label="Writing style">
        <Input {...style.field} placeholder="Such as warm, without jargon" />
      </Field>
      {children}
      <div className="flex items-center justify-between gap-3">
        <SettingFeedback mutation={saving} dirty={name.dirty || style.dirty} />
        <Button size="sm" onClick={onDone}>
          Done
        </Button>
      </div>
    </div>
  );
}
