/*
 * Draws the connections section of the settings: the installed rows, the marketplace, the public
 * registry and the dialogs that add or import. The list and the catalog are both needed for the
 * rows, since a row is drawn together with the catalog entry that its config belongs to. The
 * search text goes down to the marketplace alone. The button at the top and a choice in the
 * registry write to the same `adding` state, which decides what dialog is open. An id in the
 * address that matches a connection replaces the whole page with that one's tools.
 */
import { Plug, Plus } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useSearchParams } from 'react-router';
import { Button } from '#renderer/ui/Button.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { PageGroup, PageHeading } from '#renderer/ui/Page.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import type { CatalogEntry } from '#shared/integrationTemplate.ts';
import { ConnectionRow } from './ConnectionRow.tsx';
import { ImportDialog } from './ImportDialog.tsx';
import { MarketplaceView } from './MarketplaceView.tsx';
import { isOfEntry, useCatalog, useConnections } from './queries.ts';
import { RegistryBrowser } from './RegistryBrowser.tsx';
import { CUSTOM_TEMPLATE } from './setup/customServer.ts';
import { AddConnectionDialog, SetupDialog } from './setup/SetupDialog.tsx';
import { ConnectionToolPanel } from './tools/ConnectionToolPanel.tsx';

/**
 * What is connected and what can be. With `connection` in the address it shows that one's tools.
 * `children` are further groups, which stand at the end.
 */
export function ConnectionsView({ children }: { children?: ReactNode }) {
  const [params] = useSearchParams();
  const list = useConnections();
  const catalog = useCatalog();
  const [query, setQuery] = useState('');
  // Undefined means no dialog, 'any' the dialog that starts without an entry, and an entry the
  // setup for just that one. The registry hands its filled-in entry straight to this setter.
  const [adding, setAdding] = useState<CatalogEntry | 'any'>();
  const stopAdding = () => setAdding(undefined);
  const [isImporting, setImporting] = useState(false);

  // Empty while the list is loading or has failed, too. So the length alone does not tell that
  // nothing is connected; `isLoaded` has to be asked with it.
  const connections = list.data ?? [];
  // An unknown id, or a list that has not arrived, finds nothing, and the ordinary page is drawn.
  // When the list comes in, the next render switches to the tools.
  const opened = connections.find(({ id }) => id === params.get('connection'));
  // Has to stay below the hooks, as React needs the same ones in the same order on each render.
  // The key gives another connection a fresh panel, so no state is carried over.
  if (opened) return <ConnectionToolPanel key={opened.id} connection={opened} />;

  // A refetch that fails while older data is there does not count, and the rows stay. If both
  // queries failed, the list's error is shown first, and the catalog's once a retry has brought
  // the list.
  const failed = [list, catalog].find(({ data, error }) => error && !data);
  // An empty array is truthy, so zero connections count as loaded and lead to the empty state.
  const isLoaded = list.data && catalog.data;
  return (
    <>
      <PageHeading
        title="Connections"
        subtitle="The services your agents can read from and act in."
        actions={
          <>
            <Button variant="quiet" onClick={() => setImporting(true)}>
              Import
            </Button>
            <Button onClick={() => setAdding('any')}>
              <Plus /> Add connection
            </Button>
          </>
        }
      />
      <PageGroup title="Installed" count={connections.length || undefined}>
        <Sheet data-setting="connections" tabIndex={-1}>
          {failed && <ErrorState text={failed.error?.message} onRetry={() => void failed.refetch()} />}
          {!failed && !isLoaded && <LoadingRows />}
          {isLoaded && connections.length === 0 && (
            <EmptyState
              icon={Plug}
              className="py-6"
              title="Nothing is connected yet"
              text="Install a service from the marketplace below, and your agents can work in it."
            />
          )}
          <ul className="divide-y divide-line">
            {isLoaded &&
              connections.map((connection) => (
                <ConnectionRow
                  key={connection.id}
                  connection={connection}
                  entry={catalog.data.find((entry) => isOfEntry(connection.config, entry)) ?? CUSTOM_TEMPLATE}
                />
              ))}
          </ul>
        </Sheet>
      </PageGroup>
      <PageGroup
        title="Marketplace"
        actions={
          <SearchField
            label="Search the marketplace"
            size="sm"
            className="w-60"
            value={query}
            onChange={setQuery}
          />
        }
      >
        <MarketplaceView query={query} />
        {/* Closed at first: opening it is what asks the registry. */}
        <Disclosure label="More servers from the public registry" indent={false} className="mt-3">
          <RegistryBrowser takenNames={connections.map(({ name }) => name)} onSelect={setAdding} />
        </Disclosure>
      </PageGroup>
      {children}
      {isImporting && <ImportDialog onClose={() => setImporting(false)} />}
      {adding === 'any' ? (
        <AddConnectionDialog onClose={stopAdding} />
      ) : (
        adding && <SetupDialog entry={adding} onClose={stopAdding} />
      )}
    </>
  );
}
