/*
 * Loads the assistant's persona into ModeForm and saves each change through one mutation.
 */
import { api } from '../procedures/index.ts';
import { ModeForm } from './ModeForm.tsx';
import { ModeLoading } from './ModeLoading.tsx';

export function DefaultAssistantModeContent({ onDone }: { onDone: () => void }) {
  const utils = api.useUtils();
  const { data: persona } = api.settings.getAssistantPersona.useQuery();
  const saving = api.settings.setAssistantPersona.useMutation({
    // The form gets its new values from this refetch, not from the changes sent. Returning the
    // promise keeps the mutation pending until then.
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
