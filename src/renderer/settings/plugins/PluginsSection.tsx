import { useState } from 'react';
import { toast } from 'sonner';
import { LeftOutItems, type PluginAnswers } from '#renderer/sharing/PackageContents.tsx';
import { Refusal } from '#renderer/sharing/notices.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { PageGroup, PageHeading } from '#renderer/ui/Page.tsx';
import { SettingRow } from '#renderer/ui/SettingRow.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { InstallDialog, InstallResult, type Installed } from './installing.tsx';

type Exported = Extract<PluginAnswers['exportPackage'], { success: true }>;

export function PluginsSection() {
  const workspaceId = useActiveProjectId();
  const choose = api.plugins.choosePackage.useMutation();
  const [installed, setInstalled] = useState<Installed>();
  const [isExporting, setExporting] = useState(false);
  const [exported, setExported] = useState<Exported>();
  return (
    <>
      <PageHeading
        title="Plugins"
        subtitle="Carry agents, workflows and knowledge to another workspace or computer as one file."
      />
      <Sheet>
        <SettingRow
          id="plugins"
          label="Install a plugin"
          description="You see what it holds first. Nothing in it runs or connects until you switch it on."
        >
          <Button size="sm" pending={choose.isPending} onClick={() => choose.mutate({ workspaceId })}>
            Choose a file
          </Button>
        </SettingRow>
        {choose.error && (
          <div className="px-4 pb-3">
            <Refusal text={choose.error.message} />
          </div>
        )}
        <SettingRow
          id="plugin-export"
          label="Export this workspace"
          description="To export a single agent or workflow, choose Share in its menu."
        >
          <Button size="sm" onClick={() => setExporting(true)}>
            Export setup
          </Button>
        </SettingRow>
      </Sheet>
      {installed && <InstallResult {...installed} />}
      {exported && exported.leftOut.length > 0 && (
        <PageGroup title={`Exported “${exported.contents.meta.displayName}”`}>
          <Sheet className="px-4">
            <LeftOutItems leftOut={exported.leftOut} />
          </Sheet>
        </PageGroup>
      )}
      {choose.data && (
        <InstallDialog plugin={choose.data} onInstalled={setInstalled} onClose={choose.reset} />
      )}
      {isExporting && <ExportDialog onExported={setExported} onClose={() => setExporting(false)} />}
    </>
  );
}

function ExportDialog({
  onExported,
  onClose,
}: {
  onExported: (result: Exported) => void;
  onClose: () => void;
}) {
  const workspaceId = useActiveProjectId();
  const [details, setDetails] = useState({ displayName: '', version: '', description: '', author: '' });
  const save = api.plugins.exportPackage.useMutation({
    onSuccess(result) {
      if (!result.success) return;
      toast.success('Plugin saved', { description: result.filePath });
      onExported(result);
      onClose();
    },
  });
  const field = (key: keyof typeof details, label: string, placeholder?: string) => (
    <Field label={label} className={key === 'version' || key === 'displayName' ? '' : 'col-span-2'}>
      <Input
        placeholder={placeholder}
        maxLength={key === 'description' ? 1000 : 100}
        value={details[key]}
        onChange={({ target }) => setDetails({ ...details, [key]: target.value })}
      />
    </Field>
  );
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Export this workspace"
      description="The file holds your agents, workflows, skills, all knowledge documents, to-dos, automations and connections. Keys, sign-ins, chats and runs stay here."
      actions={
        <>
          {save.error && <Refusal text={save.error.message} />}
          <Button
            variant="accent"
            pending={save.isPending}
            onClick={() => save.mutate({ workspaceId, ...details })}
          >
            Save plugin file
          </Button>
          <Button variant="quiet" onClick={onClose}>
            Cancel
          </Button>
        </>
      }
    >
      <div className="grid grid-cols-[minmax(0,1fr)_6rem] gap-3">
        {field('displayName', 'Name', 'Tavrin Setup')}
        {field('version', 'Version', '1.0.0')}
        {field('description', 'Description (optional)')}
        {field('author', 'Author (optional)')}
      </div>
    </Dialog>
  );
}
