/*
 * Lets the owner connect accounts and a notes folder and describe the business, all of it
 * optional. What is connected is worked out anew at each render from the connection status and the
 * draft, and handed over on Continue. The draft belongs to the caller and is changed only through
 * onChange. One piece of connecting work runs at a time, and its tile shows it.
 */
import { Check } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Field } from '#renderer/ui/Field.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { countOf } from '#shared/countOf.ts';
import {
  planFirstRun,
  priorityLabel,
  type ConnectedSources,
  type Dependency,
} from '#shared/onboarding/index.ts';
import { ROWS, Step } from '#renderer/ui/Step.tsx';
import { IconTile } from '../OnboardingIcon.tsx';
import type { Vault } from './flow.ts';
import { useConnectEntry } from '#renderer/connections/setup/useConnectEntry.tsx';
import { FOLDER_FILE_KINDS } from '#shared/knowledge/index.ts';

// prettier-ignore
const TILES = [
  { key: 'gmail', also: ['gcal'], label: 'Google', sub: 'Gmail and Google Calendar', icon: 'mail', integrationId: 'google-workspace' },
  { key: 'outlook', also: ['ocal'], label: 'Microsoft', sub: 'Outlook mail and calendar', icon: 'mail', integrationId: 'microsoft-365' },
  { key: 'slack', also: [], label: 'Slack', sub: 'Channels and messages', icon: 'chat', integrationId: 'slack' },
];

/**
 * Dependencies without an entry here are passed over when the hint is chosen.
 */
const NEEDS: Partial<Record<Dependency, string>> = {
  email: 'needs your mail',
  calendar: 'needs your calendar',
  sources: 'works best with one of these',
};
const WARNING_MS = 8000;

/** Held by the flow, so that a step back loses none of it. */
export interface ConnectDraft {
  about: string;
  /**
   * Consent to pass on mail, asked for only while a mail account is connected.
   */
  mayReadMail: boolean;
  /**
   * Set once a folder import has brought in at least one note.
   */
  vault?: Vault;
}

interface ConnectStepProps {
  workspaceId: string;
  priorities: string[];
  draft: ConnectDraft;
  /**
   * Gets just the fields that changed; the caller merges them into the draft.
   */
  onChange: (changes: Partial<ConnectDraft>) => void;
  onContinue: (sources: ConnectedSources) => void;
  onBack: () => void;
}

export function ConnectStep({
  workspaceId,
  priorities,
  draft,
  onChange,
  onContinue,
  onBack,
}: ConnectStepProps) {
  const { client, knowledgeDocs } = api.useUtils();
  const { statusOf, connect, dialog } = useConnectEntry();
  // The key of the tile at work, or undefined. While it is "notes", Continue is disabled, since
  // the folder is not in the draft yet and would be missing from the sources.
  const [busy, setBusy] = useState<string>();
  const { about, mayReadMail, vault } = draft;
  // Only what is there gets a key, and its value is true; nothing is listed as false. Google
  // connected, a folder imported and a blank text give gmail, gcal and notes.
  const sources: ConnectedSources = {
    ...Object.fromEntries(
      TILES.filter(({ integrationId }) => statusOf(integrationId) === 'connected').flatMap(({ key, also }) =>
        [key, ...also].map((source) => [source, true]),
      ),
    ),
    ...(vault && { notes: true }),
    ...(about.trim() !== '' && { pasted: true }),
  };
  // The first unmet need that has a wording supplies the hint in the step's text. When none is
  // found, the sentence ends after "optional".
  const waiting = planFirstRun(priorities, sources).needsSetup.find(({ dep }) => NEEDS[dep]);

  // A click on another tile during the work is ignored. The mark is cleared in finally, so a
  // failure does not leave the tiles locked.
  function occupy(key: string, work: () => Promise<unknown>) {
    if (busy) return;
    setBusy(key);
    void work().finally(() => setBusy(undefined));
  }

  async function connectFolder() {
    try {
      const imported = await client.knowledgeDocs.importFolder.mutate({ workspaceId });
      // Closing the folder dialog is no error, so nothing is said.
      if (imported.canceled) return;
      const { docIds, vaultId, errors } = imported;
      // Counts as connected only with at least one document and a vault id. The draft is updated
      // first, then the cached documents are invalidated.
      if (docIds.length > 0 && vaultId) {
        onChange({ vault: { vaultId, noteCount: docIds.length } });
        await knowledgeDocs.invalidate();
        return;
      }
      // An import that gave nothing is explained in one of two ways: files that failed, or nothing
      // of a readable kind. With five failures the message counts all five but quotes the first
      // three.
      const why =
        errors.length > 0
          ? `No notes synced — ${countOf(errors.length, 'file')} failed to read: ${errors.slice(0, 3).join('; ')}`
          : `Nothing importable there — a connected folder reads ${FOLDER_FILE_KINDS}.`;
      toast.warning(why, { duration: WARNING_MS });
    } catch (error) {
      // Something thrown that is not an Error, or has an empty message, gets the general wording.
      toast.error((error instanceof Error && error.message) || "Couldn't read that folder");
    }
  }

  return (
    <Step
      title="Show Tavrin where your work is"
      text={`All of this is optional${waiting ? `, but “${priorityLabel(waiting.id)}” ${NEEDS[waiting.dep]}` : ''}. You can connect more later in Settings.`}
      onBack={onBack}
      actions={
        <Button variant="accent" disabled={busy === 'notes'} onClick={() => onContinue(sources)}>
          Continue
        </Button>
      }
    >
      <div className={ROWS}>
        {TILES.map(({ key, label, sub, icon, integrationId }) => (
          <Tile
            key={key}
            {...{ label, sub, icon }}
            isConnected={sources[key]}
            isBusy={busy === key}
            onClick={() => occupy(key, () => connect(integrationId, label))}
          />
        ))}
        <Tile
          label="Notes folder"
          sub={vault ? countOf(vault.noteCount, 'note') : 'Read from this computer, never changed'}
          icon="folder"
          isConnected={sources.notes}
          isBusy={busy === 'notes'}
          onClick={() => occupy('notes', connectFolder)}
        />
      </div>
      {(sources.gmail || sources.outlook) && (
        <Checkbox
          label="Send a sample of my recent mail to the AI provider, to tailor my kit"
          checked={mayReadMail}
          onCheckedChange={(checked) => onChange({ mayReadMail: checked === true })}
        />
      )}
      <Field label="Tell me about your business" hint="Name your website and Tavrin will read it.">
        <TextArea
          rows={2}
          maxLength={6000}
          placeholder="e.g. We are six people who make shop signs: signworks.example"
          value={about}
          onChange={(event) => onChange({ about: event.target.value })}
        />
      </Field>
      {dialog}
    </Step>
  );
}

interface TileProps {
  label: string;
  sub: string;
  icon: string;
  isConnected?: boolean | undefined;
  isBusy?: boolean;
  /**
   * The call to action while the tile is neither busy nor connected.
   */
  word?: string;
  onClick: () => void;
}

/**
 * Busy takes precedence over connected in both the icon and the word, and either state disables
 * the button. When neither holds, the tile passes undefined as children, which makes IconTile draw
 * the named icon.
 */
export function Tile({ label, sub, icon, isConnected, isBusy, word = 'Connect', onClick }: TileProps) {
  return (
    <button
      type="button"
      disabled={isConnected || isBusy}
      onClick={onClick}
      className="flex w-full items-center gap-3 py-2 pr-2 text-left text-ui live:hover:bg-hover"
    >
      <IconTile name={icon} className={cn(isConnected && 'bg-done-tint text-done-ink')}>
        {isBusy ? <Spinner /> : isConnected ? <Check /> : undefined}
      </IconTile>
      <span className="flex-1">
        <span className="block font-medium">{label}</span>
        <span className="block text-small text-ink-2">{sub}</span>
      </span>
      <span className={cn('font-medium', isConnected ? 'text-done-ink' : 'text-accent-ink')}>
        {isBusy ? 'Connecting…' : isConnected ? 'Connected' : word}
      </span>
    </button>
  );
}
