/*
 * Puts the setup form into dialogs: one for a known entry, to add, edit or install it, and one
 * that lets the owner pick the entry from the catalog first. The dialogs are open for as long as
 * they are mounted, so the parent closes them by unmounting on `onClose`. Neither handles the
 * setup itself; they pass the entry down and learn of the end through `onDone` and `onCancel`.
 */
import { useState } from 'react';
import { useAskChat } from '#renderer/shell/askChat.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import type { CatalogEntry } from '#shared/integrationTemplate.ts';
import { IntegrationIconBox } from '../IntegrationIconBox.tsx';
import { searchCatalog, useCatalog } from '../queries.ts';
import { ConnectionConfigStep, type Editing } from './ConnectionConfigStep.tsx';
import { CUSTOM_TEMPLATE } from './customServer.ts';

interface SetupDialogProps {
  entry: CatalogEntry;
  /**
   * Left out when adding; it also changes the title from the entry's name to the connection's.
   */
  editing?: Editing;
  /**
   * Drops the name field, and an entry without sign-in is then installed instead of saved as a
   * named connection.
   */
  unnamed?: boolean;
  onClose: () => void;
}

/** The form of one entry, to add a connection or to edit one. */
export function SetupDialog({ entry, editing, unnamed, onClose }: SetupDialogProps) {
  // Finishing and cancelling both close the dialog, as there is no list to go back to. No
  // `onAskAI` is passed, so the form leaves out its button for asking.
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={editing ? `Edit ${editing.connection.name}` : `Set up ${entry.name}`}
      description={entry.description}
    >
      <ConnectionConfigStep
        template={entry}
        editing={editing}
        unnamed={unnamed}
        onDone={onClose}
        onCancel={onClose}
      />
    </Dialog>
  );
}

/** Asks for what an entry needs before it can be installed under its own name. */
export const InstallDialog = (props: Pick<SetupDialogProps, 'entry' | 'onClose'>) => (
  <SetupDialog {...props} unnamed />
);

/** The catalog beside the form of the entry that is chosen in it. */
export function AddConnectionDialog({ onClose }: { onClose: () => void }) {
  // Empty until the catalog has loaded. The custom server is put in front of the search results
  // and not searched itself, so it can be chosen even then, or when nothing matches.
  const { data: catalog = [] } = useCatalog();
  const askChat = useAskChat();
  const [query, setQuery] = useState('');
  // Holds the entry and not its place in the list, so a search that filters it out leaves its form
  // standing.
  const [selected, setSelected] = useState<CatalogEntry>();
  // The form is keyed by the entry's id: choosing another entry mounts a fresh form, with its own
  // starting values and consent. A sign-in begun in the earlier form finds its ref empty and
  // doesn't close the dialog. Cancelling only clears the choice, while finishing closes the
  // dialog.
  return (
    <Dialog open onOpenChange={onClose} title="Add connection" className="max-w-200">
      <div className="flex h-[min(32rem,100vh-9.5rem)] gap-4">
        <div className="flex w-56 shrink-0 flex-col gap-2">
          <SearchField label="Search the catalog" value={query} onChange={setQuery} />
          <ul aria-label="Catalog" className="-mx-1 min-h-0 overflow-y-auto p-1">
            {[CUSTOM_TEMPLATE, ...searchCatalog(catalog, query)].map((entry) => (
              <li key={entry.id}>
                <button
                  type="button"
                  aria-current={entry.id === selected?.id}
                  onClick={() => setSelected(entry)}
                  className={cn(
                    'flex h-9 w-full items-center gap-2 rounded-2 px-1.5 text-left text-ui',
                    entry.id === selected?.id ? 'bg-selected font-semibold' : 'hover:bg-hover',
                  )}
                >
                  <IntegrationIconBox
                    integrationId={entry.id}
                    icon={entry.icon}
                    fallbackLetter={entry.name[0]}
                    iconSize={14}
                    className="size-6"
                  />
                  <span className="truncate">{entry.name}</span>
                </button>
              </li>
            ))}
          </ul>
        </div>
        <div className="min-w-0 flex-1 overflow-y-auto border-l border-line pr-1 pb-1 pl-4">
          {selected ? (
            <>
              <h3 className="text-title">{selected.name}</h3>
              <p className="mb-4 text-ui text-ink-2">{selected.description}</p>
              <ConnectionConfigStep
                key={selected.id}
                template={selected}
                onDone={onClose}
                onCancel={() => setSelected(undefined)}
                onAskAI={askChat}
              />
            </>
          ) : (
            <ConnectionSetupEmptyState />
          )}
        </div>
      </div>
    </Dialog>
  );
}

/**
 * May stand below its use, because it is read only when the dialog renders, after the module has
 * been evaluated.
 */
const ConnectionSetupEmptyState = () => (
  <EmptyState
    className="h-full content-center"
    title="Select a connection to continue"
    text="Pick a catalog entry on the left to preview setup requirements and connect it to your workspace."
  />
);
