import { Download } from 'lucide-react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { typeLabel } from '../graph/entities.ts';
import { TierBadge, type CatalogEntry } from './skillRows.tsx';

const RUNS_NATIVELY = 'Tavrin does this with its own tools.';
const GUIDANCE_ONLY =
  'This skill ships scripts that Tavrin does not run — its instructions are installed as agent guidance only.';

export function useRefreshSkills() {
  const { skills, skillCatalog } = api.useUtils();
  return () => Promise.all([skills.list.invalidate(), skillCatalog.list.invalidate()]);
}

export function useInstallSkill() {
  const refresh = useRefreshSkills();
  return api.skillCatalog.install.useMutation({
    onError: toastError,
    onSuccess: async ({ alreadyInstalled, tier, guidanceOnly }) => {
      await refresh();
      if (alreadyInstalled) toast.info('Already installed');
      else if (tier === 'native') toast.success('Skill installed', { description: RUNS_NATIVELY });
      else if (guidanceOnly) toast.success('Installed as guidance', { description: GUIDANCE_ONLY });
      else toast.success('Skill installed');
    },
  });
}

interface CatalogDetailProps {
  workspaceId: string;
  entry: CatalogEntry;
  /** The entry that is being installed, which may be another. */
  installingId: string | undefined;
  onInstall: () => void;
  onOpenSkill: (id: string) => void;
}

export function CatalogDetail({
  workspaceId,
  entry,
  installingId,
  onInstall,
  onOpenSkill,
}: CatalogDetailProps) {
  const { tier, hasScripts, installedSkillId } = entry;
  const isInstalling = installingId === entry.id;
  const note = {
    native: RUNS_NATIVELY,
    guidance: hasScripts && GUIDANCE_ONLY,
    unsupported: entry.unsupportedReason ?? 'This skill can’t run in Tavrin and isn’t installable.',
  }[tier];
  return (
    <div className="grid min-w-0 flex-1 content-start gap-4 overflow-y-auto px-6 py-5 *:max-w-176">
      <h2 className="flex flex-wrap items-center gap-2 text-head">
        {entry.name} <TierBadge tier={tier} hasScripts={hasScripts} />
      </h2>
      <p>{entry.description}</p>
      <dl className="flex flex-wrap gap-x-8 gap-y-3">
        <Meta label="Category" value={typeLabel(entry.category)} />
        <Meta label="Publisher" value={entry.publisher} />
        <Meta label="License" value={entry.license} />
      </dl>
      {note && <p className="text-ui text-ink-2">{note}</p>}
      <div className="flex gap-2">
        {entry.updateAvailable && <UpdateButton workspaceId={workspaceId} entry={entry} />}
        {installedSkillId ? (
          <Button onClick={() => onOpenSkill(installedSkillId)}>Open skill</Button>
        ) : (
          tier !== 'unsupported' && (
            <Button
              variant="accent"
              pending={isInstalling}
              disabled={installingId !== undefined && !isInstalling}
              onClick={onInstall}
            >
              {!isInstalling && <Download />} {isInstalling ? 'Installing…' : 'Install skill'}
            </Button>
          )
        )}
      </div>
    </div>
  );
}

function Meta({ label, value }: { label: string; value: string }) {
  return (
    <div>
      <dt className="kind">{label}</dt>
      <dd className="mt-0.5 text-ui">{value}</dd>
    </div>
  );
}

function UpdateButton({ workspaceId, entry }: Pick<CatalogDetailProps, 'workspaceId' | 'entry'>) {
  const refresh = useRefreshSkills();
  const update = api.skillCatalog.update.useMutation({
    onError: (error) => {
      if (error.data?.code !== 'CONFLICT') toastError(error);
    },
    onSuccess: async () => {
      await refresh();
      toast.success('Skill updated');
    },
  });
  const start = (force: boolean) => update.mutate({ workspaceId, entryId: entry.id, force });
  return (
    <>
      <Button variant="accent" pending={update.isPending} onClick={() => start(false)}>
        Update skill
      </Button>
      {update.error?.data?.code === 'CONFLICT' && (
        <ConfirmDialog
          open
          onOpenChange={() => update.reset()}
          title={`Update “${entry.name}”?`}
          description={update.error.message}
          confirmLabel="Overwrite my edits"
          variant="danger"
          onConfirm={() => start(true)}
        />
      )}
    </>
  );
}
