import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import type { NewArtifact } from '#shared/documents/index.ts';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentEdits } from '#renderer/shell/unsentWork.ts';

type WizardKind = 'document' | 'slides' | 'spreadsheet';

export interface WizardProps {
  workspaceId: string;
  folder: string | null;
  /** Leaves the wizard, also once its document has been opened. */
  onCancel: () => void;
}

interface WizardRequest {
  kind: WizardKind;
  intent: string;
  /** What the owner has added to the answers of a document's brief. */
  context: string;
}

const BLANK: WizardRequest = { kind: 'document', intent: '', context: '' };

/** Outlasts the wizard until something has been made of it: the owner may have to leave to add a key. */
export function useWizardRequest() {
  const [request, setRequest] = useUnsentEdits<WizardRequest>('document-wizard');
  return {
    ...BLANK,
    ...request,
    change: (changes: Partial<WizardRequest>) => setRequest((typed) => ({ ...typed, ...changes })),
  };
}

/** `elsewhere`: for an owner who has left the wizard meanwhile, where that is not the same. */
const OUTCOMES: Record<WizardKind, { done: string; elsewhere?: string; failed: string; query?: string }> = {
  document: {
    done: 'Document created — drafting…',
    elsewhere: 'Document created. It is drafted when you open it.',
    failed: 'Failed to create document',
    query: '?autodraft=1',
  },
  slides: { done: 'Slide deck created', failed: 'Failed to create slide deck' },
  spreadsheet: { done: 'Spreadsheet created', failed: 'Failed to create spreadsheet' },
};

/** Stores what was approved and opens it. After a failure the wizard stays as it is. */
export function useCreation(type: WizardKind, { workspaceId, folder, onCancel }: WizardProps) {
  const navigate = useNavigate();
  const utils = api.useUtils();
  const request = useWizardRequest();
  const { done, elsewhere = done, failed, query = '' } = OUTCOMES[type];
  const { mutate, isPending } = api.artifacts.create.useMutation({
    onMutate: fromHere,
    onError: ({ message }) => toast.error(failed, { description: message }),
    onSuccess({ id }, _sent, leadOn) {
      request.change({ intent: '', context: '' });
      void utils.artifacts.list.invalidate();
      const isThere = leadOn(elsewhere, () => void navigate(`/artifacts/${encodeURIComponent(id)}${query}`));
      if (!isThere) return;
      toast.success(done);
      onCancel();
    },
  });
  const store = (fields: Pick<NewArtifact, 'name' | 'content' | 'lifecycle' | 'spec' | 'outline'>) =>
    mutate({ ...fields, name: fields.name.trim(), workspaceId, folder, type });
  return { store, isPending };
}

export const failureOf = ({ message }: { message: string }, otherwise = 'Generation failed') =>
  ({ phase: 'error', message: message || otherwise }) as const;
