import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { toast } from 'sonner';
import {
  ContentsGroup,
  ContentsRow,
  PackageContents,
  type PluginAnswers,
  SetupChecklist,
} from '#renderer/sharing/PackageContents.tsx';
import { Refusal } from '#renderer/sharing/notices.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { countOf } from '#shared/countOf.ts';

type Outcome = PluginAnswers['importPackage'];

export interface Installed {
  name: string;
  outcome: Outcome;
}

const NOUNS: Record<keyof Outcome['imported'], string> = {
  agents: 'agent',
  playbooks: 'workflow',
  playbookSources: 'source',
  knowledgeDocs: 'knowledge document',
  skills: 'skill',
  customTools: 'custom tool',
  hooks: 'automation',
  todos: 'to-do',
  connections: 'connection',
};

/** The procedure groups whose lists an install can change. */
const CHANGED_GROUPS = [
  'agents',
  'playbooks',
  'knowledgeDocs',
  'skills',
  'customTools',
  'hooks',
  'jobs',
  'todos',
  'connections',
];

export function installedMessage({
  imported,
  skippedDuplicates,
}: {
  imported: Record<string, number>;
  skippedDuplicates: number;
}): string {
  const total = Object.values(imported).reduce((sum, count) => sum + count, 0);
  const skipped = skippedDuplicates > 0 ? ` (${countOf(skippedDuplicates, 'duplicate')} skipped)` : '';
  return `Installed ${countOf(total, 'item')}${skipped}`;
}

interface InstallDialogProps {
  plugin: NonNullable<PluginAnswers['choosePackage']>;
  onInstalled: (installed: Installed) => void;
  onClose: () => void;
}

export function InstallDialog({
  plugin: { digest, about, description, readiness },
  onInstalled,
  onClose,
}: InstallDialogProps) {
  const workspaceId = useActiveProjectId();
  const queryClient = useQueryClient();
  const [enableCustomTools, setEnableCustomTools] = useState(false);
  const install = api.plugins.importPackage.useMutation({
    onSuccess(outcome) {
      toast.success(installedMessage(outcome));
      for (const group of CHANGED_GROUPS) void queryClient.invalidateQueries({ queryKey: [[group]] });
      onInstalled({ name: about.displayName, outcome });
      onClose();
    },
  });
  return (
    <Dialog
      open
      // Closing would not stop it, and would hide a refusal.
      onOpenChange={() => install.isPending || onClose()}
      className="max-w-140"
      title={<span className="line-clamp-2 wrap-anywhere">Install “{about.displayName}”?</span>}
      description={`Version ${about.version}${about.author ? `, says it is by ${about.author.name}` : ''}. Install plugins only from people you trust: their agents follow their instructions. What you already have under the same name is kept.`}
      actions={
        <>
          {description.customTools.length > 0 && (
            <Checkbox
              className="w-full py-2"
              label="Switch on its custom tools, so that agents can run their code"
              checked={enableCustomTools}
              onCheckedChange={setEnableCustomTools}
            />
          )}
          {install.error && <Refusal text={install.error.message} />}
          <Button
            variant="accent"
            pending={install.isPending}
            onClick={() => install.mutate({ workspaceId, digest, enableCustomTools })}
          >
            Install plugin
          </Button>
          <Button variant="quiet" disabled={install.isPending} onClick={onClose}>
            Cancel
          </Button>
        </>
      }
    >
      {about.description && <p className="mb-3 line-clamp-4 text-ui wrap-anywhere">{about.description}</p>}
      {/* Takes the focus before the button does, and lets the keyboard scroll a long list. */}
      <div role="group" aria-label="Contents" tabIndex={0} className="rounded-2 bg-well px-3">
        <PackageContents description={description} side="add" />
        <SetupChecklist items={readiness} />
      </div>
    </Dialog>
  );
}

export function InstallResult({
  name,
  outcome: { imported, skippedDuplicates, readiness, playbookReadiness },
}: Installed) {
  const added = (Object.keys(NOUNS) as (keyof typeof NOUNS)[])
    .filter((kind) => imported[kind] > 0)
    .map((kind) => countOf(imported[kind], NOUNS[kind]));
  const isAnythingOff = imported.playbooks + imported.hooks + imported.connections > 0;
  return (
    <PageGroup title={`Installed “${name}”`}>
      <Sheet className="px-4">
        <ContentsGroup kind="Added">
          {[
            <ContentsRow
              key="counts"
              name={added.join(', ') || 'Nothing new'}
              lines={[
                skippedDuplicates > 0 &&
                  `Skipped ${countOf(skippedDuplicates, 'item')} that you already have under the same name.`,
                isAnythingOff && 'Schedules, automations and new connections are off until you turn them on.',
              ]}
            />,
          ]}
        </ContentsGroup>
        <ContentsGroup kind="Workflows">
          {playbookReadiness.map(({ playbook, status, detail }) => (
            <ContentsRow
              key={playbook}
              name={playbook}
              lines={[detail]}
              mark={status === 'ready' ? <Pill tone="done">Ready</Pill> : <Pill tone="needs">To set up</Pill>}
            />
          ))}
        </ContentsGroup>
        <SetupChecklist items={readiness} />
      </Sheet>
    </PageGroup>
  );
}
