/*
 * Loads an agent by its id and shows the form for its mode, saving each change as it is made. The
 * form's changes and the plan switch go through one mutation, so both share the same feedback.
 */
import { Switch } from '#renderer/ui/Switch.tsx';
import { api } from '../procedures/index.ts';
import { ModeForm } from './ModeForm.tsx';
import { ModeLoading } from './ModeLoading.tsx';

/** What a screen knows of an agent that it shows. */
export interface LightAgent {
  id: string;
  name: string;
}

interface AgentModeContentProps {
  agent: LightAgent;
  onDone: () => void;
}

export function AgentModeContent({ agent: { id, name }, onDone }: AgentModeContentProps) {
  const utils = api.useUtils();
  const { data: agent } = api.agents.getById.useQuery({ id });
  // Returning the promise keeps the mutation pending until the agents on screen have been fetched
  // anew.
  const saving = api.agents.update.useMutation({ onSuccess: () => utils.agents.invalidate() });
  // The name is known before the record arrives, so it can already be shown.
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
