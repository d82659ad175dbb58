/*
 * Lists the catalog entries that match the search and an optional set of ids, and installs them. A
 * card has its own setup, so a running install marks its own button and no other. A press either
 * starts the work at once or opens the dialog, when something has to be asked, shown or agreed to
 * first. The mark for an installed entry comes from the list of connections and not from the
 * setup.
 */
import { Check } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import type { CatalogEntry } from '#shared/integrationTemplate.ts';
import { IntegrationIconBox } from './IntegrationIconBox.tsx';
import { isOfEntry, searchCatalog, useCatalog, useConnections } from './queries.ts';
import { fieldsOf } from './setup/fieldValues.ts';
import { InstallDialog } from './setup/SetupDialog.tsx';
import { canSignIn, useConnectionSetup, usesDeviceCode } from './setup/useConnectionSetup.ts';

interface MarketplaceViewProps {
  /** The only entries that are offered. */
  filterIds?: readonly string[];
  query?: string;
}

/** The entries of the catalog, each installed in the fewest steps that it allows. */
export function MarketplaceView({ filterIds, query = '' }: MarketplaceViewProps) {
  const catalog = useCatalog();
  // While the list is loading or has failed it counts as empty, and the entries are offered for
  // installation.
  const { data: connections = [] } = useConnections();
  // Without `filterIds` the comparison gives undefined and so true, which keeps each match. An
  // empty array is a filter as well, and lets nothing through.
  const entries = searchCatalog(catalog.data ?? [], query).filter(
    ({ id }) => filterIds?.includes(id) ?? true,
  );
  return (
    <Sheet className="@container overflow-hidden">
      {catalog.isPending && <LoadingRows />}
      {catalog.isError && <ErrorState text={catalog.error.message} onRetry={() => void catalog.refetch()} />}
      {catalog.isSuccess && entries.length === 0 && (
        <EmptyState title="Nothing matches" text="Try another word, or add a server of your own." />
      )}
      {/* The last lines to the right and below lie outside the sheet. */}
      <ul className="-mr-px -mb-px grid @2xl:grid-cols-2">
        {entries.map((entry) => (
          <EntryCard
            key={entry.id}
            entry={entry}
            isInstalled={connections.some(
              (one) => one.status === 'connected' && isOfEntry(one.config, entry),
            )}
          />
        ))}
      </ul>
    </Sheet>
  );
}

/**
 * `isInstalled` is true for a connection that is connected. One that failed or needs a new sign-in
 * leaves the Install button in place, so the same card can be tried again.
 */
function EntryCard({ entry, isInstalled }: { entry: CatalogEntry; isInstalled: boolean }) {
  const setup = useConnectionSetup();
  const [isAsking, setAsking] = useState(false);

  // The order of the cases decides. In the tests 'Pages' is a community entry and still signs in
  // at once, because that is settled before the trust is looked at. 'Chat' has a field to fill in
  // and opens the dialog. 'Notes' comes to the last case and signs in through its server's own
  // tool, and 'browser' is simply installed there.
  function handleInstallClick() {
    // A device code has to be shown to the owner, so such an entry goes on to the dialog. One with
    // `serverAuth` is left to the later cases.
    const signsInAtOnce = canSignIn(entry) && !entry.serverAuth && !usesDeviceCode(entry);
    if (signsInAtOnce) void setup.signIn({ entry });
    // The dialog shows a device code, and asks for the owner's own client.
    else if (entry.oauth || fieldsOf(entry).length > 0 || entry.trust === 'community') setAsking(true);
    else void (entry.serverAuth ? setup.signIn({ entry }) : setup.install(entry));
  }

  return (
    <li className="flex items-start gap-3 border-r border-b border-line px-4 py-3.5">
      <IntegrationIconBox integrationId={entry.id} icon={entry.icon} fallbackLetter={entry.name[0]} />
      <div className="grid min-w-0 flex-1 gap-0.5">
        <h3 className="font-semibold">{entry.name}</h3>
        <p className="text-ui text-ink-2">{entry.description}</p>
        <p className="mt-1.5 flex flex-wrap gap-1">
          <TrustBadge trust={entry.trust} />
          <PermissionPills permissions={entry.permissions} />
        </p>
      </div>
      {isInstalled ? (
        <span className="flex h-7 items-center gap-1 text-ui text-ink-2">
          <Check className="size-3.5" /> Installed
        </span>
      ) : (
        <Button
          size="sm"
          aria-label={`Install ${entry.name}`}
          pending={setup.isPending}
          onClick={handleInstallClick}
        >
          Install
        </Button>
      )}
      {isAsking && <InstallDialog entry={entry} onClose={() => setAsking(false)} />}
    </li>
  );
}

/**
 * Any value other than the two named ones is shown as Community, so an unknown trust does not look
 * verified.
 */
function TrustBadge({ trust }: { trust: string }) {
  if (trust === 'verified') return <Pill tone="done">Verified</Pill>;
  return trust === 'partner' ? <Pill tone="settled">Partner</Pill> : <Pill tone="needs">Community</Pill>;
}

/**
 * The order here is the order of the pills. `as const` keeps the keys as literals, which lets them
 * index the permissions.
 */
const PILLS = [
  ['network', 'Network'],
  ['filesystem', 'Files'],
  ['exec', 'Execute'],
  ['env', 'Env'],
  ['system', 'System'],
] as const;

/**
 * A permission that is missing or false gives no pill: `{ network: true }` draws Network alone.
 */
const PermissionPills = ({ permissions }: { permissions: CatalogEntry['permissions'] }) =>
  PILLS.filter(([key]) => permissions[key]).map(([key, label]) => (
    <Pill key={key} className="border border-line bg-transparent">
      {label}
    </Pill>
  ));
