/** Shows what would leave with an item, and shares it with the organization or saves it as a plugin file. */
import { useState, type ReactNode } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { TabPanel, Tabs } from '#renderer/ui/Tabs.tsx';
import { countOf } from '#shared/countOf.ts';
import type { SecretHit } from '#shared/secretHit.ts';
import { BlockedNotice, DocumentFacts, KnowledgeFacts, Refusal } from './notices.tsx';
import { ContentsGroup, ContentsRow, PackageContents } from './PackageContents.tsx';
import { ONE_LOOK, useHasOrganization } from './queries.ts';

/**
 * Translates the type names used by callers into the kinds sent to the organization procedures: a
 * playbook goes out as 'workflow', a knowledgeDoc as 'doc'. The keys also decide which types a
 * ShareTarget may have. The file way sends the type itself, not this kind.
 */
const KIND_OF = {
  agent: 'agent',
  playbook: 'workflow',
  skill: 'skill',
  document: 'document',
  knowledgeDoc: 'doc',
} as const;

interface ShareTarget {
  type: keyof typeof KIND_OF;
  id: string;
  name: string;
}

/**
 * The values also form the type of the chosen tab in ShareEntityDialog, so a way added here widens
 * that type. The dialog picks the file way for 'file' and the organization way for everything
 * else.
 */
const WAYS = [
  { value: 'organization', label: 'Your organization' },
  { value: 'file', label: 'Plugin file' },
] as const;

/**
 * Means that no category was picked. It is a normal option in the list and the initial value, and
 * useFileWay leaves the category out of the request while it is selected.
 */
const NO_CATEGORY = 'None';
const CATEGORIES = [NO_CATEGORY, 'Sales', 'Marketing', 'Operations', 'Finance', 'Support', 'Research'].map(
  (value) => ({ value, label: value }),
);

/** The caller places `dialog`. */
export function useEntityShare() {
  const [target, setTarget] = useState<ShareTarget | null>(null);
  // Read ahead, so that the dialog opens as it will stay.
  useHasOrganization();
  // `share` only records the target, and null means closed. The dialog is unmounted on closing and
  // keyed by the item's id, so another item never inherits the tab, the typed details or a failed
  // attempt of the one before.
  return {
    share: (type: ShareTarget['type'], id: string, name: string) => setTarget({ type, id, name }),
    dialog: target && <ShareEntityDialog key={target.id} target={target} onClose={() => setTarget(null)} />,
  };
}

/** One way for an item to leave. */
interface Way {
  /**
   * The two ways preview through different queries. These three members are all the dialog needs
   * to choose between error, loading and body.
   */
  preview: { isPending: boolean; error: { message: string } | null; refetch: () => unknown };
  body: ReactNode;
  /**
   * A single entry is enough to keep the action disabled.
   */
  blocking: SecretHit[];
  /**
   * Shown above the buttons, but does not disable the action by itself; `isReady` and `blocking`
   * do that.
   */
  problem: string | undefined;
  label: string;
  isReady: boolean;
  isPending: boolean;
  go: () => void;
}

export function ShareEntityDialog({ target, onClose }: { target: ShareTarget; onClose: () => void }) {
  const isDocument = target.type === 'document' || target.type === 'knowledgeDoc';
  const hasOrganization = useHasOrganization();
  const [chosen, setChosen] = useState<(typeof WAYS)[number]['value']>('organization');
  // Documents can only go to the organization. Other items follow the chosen tab if there is an
  // organization and fall back to the file way if not. As this is worked out on each render,
  // `chosen` may stay 'organization' while the file way is shown, and takes effect once an
  // organization is known.
  const shown = isDocument ? 'organization' : hasOrganization ? chosen : 'file';
  // Both hooks run on every render because React needs a fixed order of hooks; the flag merely
  // decides whose preview is fetched. Since both live in the dialog and not in a tab panel,
  // details typed for the file survive a change of tab.
  const organization = useOrganizationWay(target, shown === 'organization', onClose);
  const file = useFileWay(target, shown === 'file', onClose);
  const way = shown === 'file' ? file : organization;
  const { preview } = way;

  // The error is tested first, so it replaces the body even when an earlier answer is still at
  // hand.
  const body = preview.error ? (
    <ErrorState
      title="This can't be shared"
      text={preview.error.message}
      onRetry={() => void preview.refetch()}
    />
  ) : preview.isPending ? (
    <LoadingRows rows={3} />
  ) : (
    way.body
  );
  // The dialog is open for as long as it is mounted, so a change of its open state can only mean
  // closing. Both tab panels may take the same `body`, as it already belongs to the way on show.
  return (
    <Dialog
      open
      onOpenChange={onClose}
      className="max-w-140"
      title={`Share “${target.name}”`}
      actions={
        <>
          {way.blocking.length > 0 && (
            <div className="grid max-h-36 w-full gap-2 overflow-auto">
              {way.blocking.map((hit) => (
                <BlockedNotice key={hit.where} hit={hit} />
              ))}
            </div>
          )}
          {way.problem && <Refusal text={way.problem} />}
          <Button
            variant="accent"
            disabled={!way.isReady || way.blocking.length > 0}
            pending={way.isPending}
            onClick={way.go}
          >
            {way.label}
          </Button>
          <Button variant="quiet" onClick={onClose}>
            Cancel
          </Button>
        </>
      }
    >
      {hasOrganization && !isDocument ? (
        <Tabs label="Ways to share" tabs={WAYS} value={chosen} onValueChange={setChosen}>
          {WAYS.map(({ value }) => (
            <TabPanel key={value} value={value} className="pt-3">
              {body}
            </TabPanel>
          ))}
        </Tabs>
      ) : (
        body
      )}
    </Dialog>
  );
}

const Lead = ({ children }: { children: ReactNode }) => <p className="mb-3 text-ui text-ink-2">{children}</p>;

function useOrganizationWay({ type, id, name }: ShareTarget, enabled: boolean, onDone: () => void): Way {
  // The preview and the mutation take this same object, so the share acts on the very workspace,
  // kind and id that were previewed.
  const item = { workspaceId: useActiveProjectId(), kind: KIND_OF[type], id };
  const { orgSharedDocs } = api.useUtils();
  const preview = api.orgSharedDocs.previewShare.useQuery(item, { ...ONE_LOOK, enabled });
  const share = api.orgSharedDocs.share.useMutation({
    // The status is also what useHasOrganization reads. Its refresh is not awaited, so the dialog
    // closes at once.
    onSuccess({ replaced }) {
      toast.success(replaced ? `Updated “${name}” for your organization` : `Shared “${name}”`);
      void orgSharedDocs.status.invalidate();
      onDone();
    },
  });
  const { data } = preview;
  // Until the preview answers, `data` is undefined and `isReady` is false. A problem in the
  // preview takes precedence over a failed share and keeps the button off, while a failed share
  // leaves it on for another try. The last Lead is seen only when the preview has settled without
  // data, as the dialog handles loading and errors itself.
  return {
    preview,
    blocking: data?.blocking ?? [],
    problem: data?.problem ?? share.error?.message,
    label: data?.replaces ? 'Replace shared copy' : 'Share with organization',
    isReady: Boolean(data && !data.problem),
    isPending: share.isPending,
    go: () => share.mutate(item),
    body: data ? (
      <>
        <Lead>
          Everyone in {data.orgName} ({countOf(data.memberCount, 'member')}) can add their own copy.{' '}
          {data.replaces
            ? 'This replaces what you shared before. Copies that were added stay as they are.'
            : 'Your later changes stay here until you share it again.'}
        </Lead>
        {data.kind === 'doc' && <KnowledgeFacts {...data} />}
        {data.document && <DocumentFacts facts={data.document} />}
        {data.description && (
          <div className="rounded-2 bg-well px-3">
            <PackageContents description={data.description} side="share" />
          </div>
        )}
      </>
    ) : (
      <Lead>Sharing with an organization is not switched on for your account.</Lead>
    ),
  };
}

/**
 * Runs for documents too, since the dialog calls both hooks, but then with `enabled` false.
 * Mapping 'document' to 'knowledgeDoc' just keeps that type out of the seed, which the preview and
 * the export share.
 */
function useFileWay({ type, id }: ShareTarget, enabled: boolean, onDone: () => void): Way {
  // A document is never asked for in this way.
  const seed = {
    workspaceId: useActiveProjectId(),
    type: type === 'document' ? 'knowledgeDoc' : type,
    id,
  } as const;
  const [details, setDetails] = useState({ description: '', version: '', category: NO_CATEGORY });
  // Never from the cache: the owner comes back here after taking a secret out.
  const preview = api.plugins.previewEntity.useQuery(seed, { gcTime: 0, staleTime: 0, enabled });
  const save = api.plugins.exportEntity.useMutation({
    onSuccess(result) {
      // An answer without success leaves the dialog open with the typed details intact and shows
      // no toast.
      if (!result.success) return;
      toast.success('Plugin saved', { description: result.filePath });
      onDone();
    },
  });
  const { data } = preview;
  // Trimmed copies are for sending only. The inputs keep the raw text, or a space typed between
  // two words would be lost at once.
  const [description, version] = [details.description.trim(), details.version.trim()];
  return {
    preview,
    blocking: data?.blocking ?? [],
    problem: save.error?.message,
    label: 'Save plugin file',
    isReady: Boolean(data),
    isPending: save.isPending,
    // Spreading an empty string or false adds nothing, so unset details are absent from the
    // request. A blank description, the version " 2.0 " and the category None send the seed plus
    // version "2.0".
    go: () =>
      save.mutate({
        ...seed,
        ...(description && { description }),
        ...(version && { version }),
        ...(details.category !== NO_CATEGORY && { category: details.category }),
      }),
    body: data && (
      <>
        <Lead>
          Saves it as a plugin file, with everything it needs. Whoever has the file can install it under
          Settings, Plugins.
        </Lead>
        <div className="rounded-2 bg-well px-3">
          <PackageContents description={data.description} side="share" />
          <ContentsGroup kind="They need">
            {[
              ...data.prerequisites.connections.map((connection) => `A connection to ${connection.type}`),
              ...data.prerequisites.credentials.map(({ name }) => `A credential named ${name}`),
              ...data.prerequisites.modelProviders.map((provider) => `Their own ${provider} API key`),
            ].map((need) => (
              <ContentsRow key={need} name={need} />
            ))}
          </ContentsGroup>
        </div>
        <div className="mt-4 grid grid-cols-[minmax(0,1fr)_8rem_5rem] gap-3">
          <Field label="Description (optional)">
            <Input
              value={details.description}
              onChange={({ target }) => setDetails({ ...details, description: target.value })}
            />
          </Field>
          <Field label="Category">
            <Select
              options={CATEGORIES}
              value={details.category}
              onValueChange={(category) => setDetails({ ...details, category })}
            />
          </Field>
          <Field label="Version">
            <Input
              placeholder="1.0.0"
              maxLength={100}
              value={details.version}
              onChange={({ target }) => setDetails({ ...details, version: target.value })}
            />
          </Field>
        </div>
      </>
    ),
  };
}
