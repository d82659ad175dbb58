/*
 * Shows the dialog for adding knowledge, with a tab for each way to do it, and turns into a
 * summary once a folder import reports an id to reveal. The tabs share one adding object from
 * useAdding: they prepare their input, hand it over, and show its pending state on their buttons.
 * Files dropped or pasted anywhere in the dialog go the same way, whichever tab is open. Text
 * typed in the paste and link tabs is held by useUnsentText and forgotten through a callback given
 * along with the addition.
 */
import { FolderOpen, Upload } from 'lucide-react';
import { useRef, useState, type ComponentType, type SyntheticEvent } from 'react';
import { OrgSharedItems } from '#renderer/sharing/OrgSharedItems.tsx';
import { useHasOrganization } from '#renderer/sharing/queries.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { TabPanel, Tabs } from '#renderer/ui/Tabs.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { KNOWLEDGE_TEMPLATES } from '#shared/knowledge/templates.ts';
import { SCHEDULE_LABEL } from '../model.ts';
import { DraftMode, type ModeProps } from './DraftMode.tsx';
import { ImportReveal } from './ImportReveal.tsx';
import { useAdding, type AddingHost } from './useAdding.ts';
import { FOLDER_FILE_KINDS } from '#shared/knowledge/index.ts';

/**
 * The order here is the order of the tabs, and "paste" has to stay among the values because the
 * dialog starts on it. The components declared further down can be named here since function
 * declarations are hoisted.
 */
const MODES: { value: string; label: string; Mode: ComponentType<ModeProps> }[] = [
  { value: 'paste', label: 'Drop / Paste', Mode: PasteMode },
  { value: 'link', label: 'Web page', Mode: LinkMode },
  { value: 'folder', label: 'Folder', Mode: FolderMode },
  { value: 'template', label: 'Template', Mode: TemplateMode },
  { value: 'draft', label: 'Draft with AI', Mode: DraftMode },
];

/**
 * Kept out of MODES because it is appended just for users who have an organization.
 */
const ORGANIZATION_MODE = { value: 'organization', label: 'Organization', Mode: OrgSharedDocsTab };

const TITLE_LENGTH = 80;

export function AddKnowledgeModal({ suggestedFolder, ...host }: AddingHost & { suggestedFolder: string }) {
  const [mode, setMode] = useState('paste');
  const [revealed, setRevealed] = useState<string | null>(null);
  // The setter is what switches the dialog to the summary: the string it receives is used as the
  // vault id there.
  const adding = useAdding(host, setRevealed);
  const modes = useHasOrganization() ? [...MODES, ORGANIZATION_MODE] : MODES;

  // This return has to stay below the hooks above, as React needs the same hooks in the same order
  // on each render. It also replaces the whole tab tree, so the state inside the tabs ends here.
  if (revealed) {
    return (
      <Dialog
        open
        onOpenChange={host.onClose}
        title="Your notes are now knowledge"
        actions={
          <Button variant="accent" onClick={host.onClose}>
            Done
          </Button>
        }
      >
        <ImportReveal vaultId={revealed} />
      </Dialog>
    );
  }

  // Serves both drop and paste. Returning early leaves the event to the browser, so that plain
  // text still lands in the focused field. Text copied from a word processor may arrive with
  // "text/plain" among its types and an image/png as first file, and is pasted as text; a copied
  // screenshot has no "text/plain" and is added as a file.
  const takeFiles = (event: SyntheticEvent, { files, types }: DataTransfer) => {
    // A word processor puts a picture of the copied text beside the text.
    if (files.length === 0 || (types.includes('text/plain') && files[0]?.type.startsWith('image/'))) return;
    // Without this the browser would carry out its own action as well, such as opening the dropped
    // file in place of the app.
    event.preventDefault();
    adding.addFiles([...files], suggestedFolder);
  };

  return (
    // Events of the dialog arrive here, also from its edges and from the dimmed page around it.
    <div
      role="presentation"
      onDragOver={(event) => event.dataTransfer.types.includes('Files') && event.preventDefault()}
      onDrop={(event) => takeFiles(event, event.dataTransfer)}
      onPaste={(event) => takeFiles(event, event.clipboardData)}
    >
      <Dialog open onOpenChange={host.onClose} title="Add knowledge" className="max-w-140">
        <Tabs label="Ways to add" tabs={modes} value={mode} onValueChange={setMode}>
          {/* All stay, so that a look at another tab loses nothing that was typed. */}
          {modes.map(({ value, Mode }) => (
            <TabPanel key={value} value={value} forceMount hidden={value !== mode} className="min-h-80 pt-4">
              <Mode adding={adding} folder={suggestedFolder} host={host} />
            </TabPanel>
          ))}
        </Tabs>
      </Dialog>
    </div>
  );
}

function PasteMode({ adding, folder }: ModeProps) {
  // The third value is called with the content that was sent, so the hook is told which text is
  // done with and not merely that something was added.
  const [content, setContent, forgetSent] = useUnsentText('knowledge text');
  const picker = useRef<HTMLInputElement>(null);
  const add = () => {
    // Trimming first skips blank lines at the top, which would otherwise give an empty title. For
    // a text that starts with "## Price list" and goes on below, the first line loses its heading
    // marks and the title is "Price list". The second trim removes a space that the cut at 80
    // characters may leave at the end. The content itself is sent as typed, heading included.
    const [firstLine = ''] = content.trim().split('\n', 1);
    const title = firstLine
      .replace(/^#+\s*/, '')
      .slice(0, TITLE_LENGTH)
      .trim();
    adding.addDoc({ title, content, folder }, () => forgetSent(content));
  };
  return (
    <div className="grid gap-3">
      <div className="grid justify-items-center gap-2 rounded-3 border border-dashed border-edge p-4 text-center text-ui text-ink-2">
        Drop PDF, Word, Excel, PowerPoint or text files here.
        <Button size="sm" pending={adding.isPending} onClick={() => picker.current?.click()}>
          {!adding.isPending && <Upload />} Choose files
        </Button>
        <input
          ref={picker}
          type="file"
          multiple
          hidden
          onChange={({ target }) => {
            // The files are copied into an array before the input is cleared, because clearing it
            // empties the list it holds.
            adding.addFiles([...(target.files ?? [])], folder);
            // A file input reports a change only when the choice differs, so without this reset
            // picking the same file twice in a row would do nothing.
            target.value = '';
          }}
        />
      </div>
      <Field label="Or type or paste a text" hint="Its first line becomes the title.">
        <TextArea rows={5} value={content} onChange={(event) => setContent(event.target.value)} />
      </Field>
      <Button
        variant="accent"
        className="w-fit"
        disabled={!content.trim()}
        pending={adding.isPending}
        onClick={add}
      >
        Add text
      </Button>
    </div>
  );
}

function LinkMode({ adding, folder }: ModeProps) {
  const [address, setAddress, forgetSent] = useUnsentText('knowledge address');
  const [syncSchedule, setSyncSchedule] = useState<keyof typeof SCHEDULE_LABEL>('manual');
  const [improves, setImproves] = useState(false);
  const [error, setError] = useState('');
  const link = (event: SyntheticEvent) => {
    event.preventDefault();
    const typed = address.trim();
    const url = URL.parse(typed.includes('://') ? typed : `https://${typed}`);
    const isWeb = url !== null && /^https?:$/.test(url.protocol) && !url.host.includes('%');
    setError(isWeb ? '' : 'Enter the address of a web page, such as https://example.com/prices.');
    // The parsed form is sent, while the callback names the text as typed, since that is what the
    // unsent store holds.
    if (isWeb)
      adding.addDoc({ sourceUrl: url.href, syncSchedule, folder }, () => forgetSent(address), improves);
  };
  return (
    <form className="grid gap-3" onSubmit={link}>
      <Field label="Address" error={error}>
        <Input placeholder="https://" value={address} onChange={(event) => setAddress(event.target.value)} />
      </Field>
      <Field label="Keeping it current">
        <Select options={optionsOf(SCHEDULE_LABEL)} value={syncSchedule} onValueChange={setSyncSchedule} />
      </Field>
      <Checkbox
        label="Clean the page up with AI after the import"
        checked={improves}
        onCheckedChange={setImproves}
      />
      <Button
        type="submit"
        variant="accent"
        className="w-fit"
        disabled={!address.trim()}
        pending={adding.isPending}
      >
        Link page
      </Button>
    </form>
  );
}

function TemplateMode({ adding, folder }: ModeProps) {
  return (
    <>
      <p className="text-ui text-ink-2">
        A page with the right questions on it. Fill in what stands in brackets, and your agents can rely on
        it.
      </p>
      <ul className="mt-2 divide-y divide-line">
        {KNOWLEDGE_TEMPLATES.map(({ id, filename }) => (
          <li key={id} className="flex items-center gap-3 py-2 text-ui">
            <b className="min-w-0 flex-1">{filename}</b>
            <Button
              size="sm"
              aria-label={`Use ${filename}`}
              disabled={adding.isPending}
              onClick={() => adding.addTemplate(id, folder)}
            >
              Use
            </Button>
          </li>
        ))}
      </ul>
    </>
  );
}

function OrgSharedDocsTab({ host }: ModeProps) {
  // Without an id there is nothing to report as created, and the dialog just closes.
  const report = (id?: string) => {
    if (id) host.onCreated({ id, kind: 'doc' });
    host.onClose();
  };
  return <OrgSharedItems kind="doc" onAdded={report} />;
}

function FolderMode({ adding }: ModeProps) {
  // Listens only while an addition is pending, so an idle tab holds no subscription open.
  const { data: progress } = api.knowledgeDocs.onVaultSyncProgress.useSubscription(undefined, {
    enabled: adding.isPending,
  });
  // Background imports are left out here; VaultImportNotifier reports those. The last test keeps
  // the number shown within the total: with 3 of 10 processed the line says "Reading 4 of 10", and
  // at 10 of 10 it is gone.
  const isReading =
    adding.isPending && progress && !progress.background && progress.processed < progress.total;
  return (
    <div className="grid gap-3 text-ui">
      <p className="text-ink-2">
        Tavrin reads the {FOLDER_FILE_KINDS} files of a folder on your computer, and again whenever you sync
        it. It never changes them.
      </p>
      <Button variant="accent" className="w-fit" pending={adding.isPending} onClick={adding.connectFolder}>
        {!adding.isPending && <FolderOpen />} Connect a folder
      </Button>
      {isReading && (
        <p className="truncate text-ink-2">
          Reading {progress.processed + 1} of {progress.total}{' '}
          {progress.currentFile && `· ${progress.currentFile}`}
        </p>
      )}
    </div>
  );
}
