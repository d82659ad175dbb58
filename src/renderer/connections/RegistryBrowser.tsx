/*
 * Offers servers of the public registry and turns a chosen one into an entry for the setup form.
 * It asks the registry once it is mounted and takes out the names that the caller already has.
 * Pressing Add installs nothing by itself: the filled-in entry goes to `onSelect`, and the caller
 * decides what to open with it. A server without an npm package is still listed, with a disabled
 * button.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import type { CatalogEntry } from '#shared/integrationTemplate.ts';
import { CUSTOM_TEMPLATE } from './setup/customServer.ts';

interface RegistryBrowserProps {
  /** Of the connections that are there; servers of these names are left out. */
  takenNames: string[];
  /** Gets the custom entry, filled in for the server. */
  onSelect: (entry: CatalogEntry) => void;
}

/** Servers of the public registry. Nobody has checked them, so each goes through the form of a custom one. */
export function RegistryBrowser({ takenNames, onSelect }: RegistryBrowserProps) {
  // There is no search here, so the input stays the same and React Query keeps one cached answer
  // for it.
  const { data, error, isPending, refetch } = api.connections.browseRegistry.useQuery({ query: '' });
  // Names are compared in lower case, so a connection called Chat hides a server called CHAT.
  // Nothing but the name is compared: a connection under a different name does not hide its
  // server.
  const taken = new Set(takenNames.map((name) => name.toLowerCase()));
  // Also empty while loading or after a failure, so the text for an empty list asks for data and
  // for no failure as well.
  const servers = data?.servers.filter(({ name }) => !taken.has(name.toLowerCase())) ?? [];
  // The procedure can answer properly and still carry an `error` in its data, or the query itself
  // can fail. Servers that came along with such an error are still listed below the message.
  const failure = data?.error ?? error?.message;
  return (
    <>
      <p className="mt-1 mb-2 text-ui text-ink-2">
        Registry entries are discovery-first and install through manual stdio setup.
      </p>
      <Sheet>
        {isPending && <LoadingRows />}
        {failure && <ErrorState text={failure} onRetry={() => void refetch()} />}
        {data && !failure && servers.length === 0 && (
          <p className="px-4 py-8 text-center text-ink-2">
            {data.servers.length === 0 ? 'No servers found.' : 'No additional servers found in registry.'}
          </p>
        )}
        <ul className="divide-y divide-line">
          {servers.map(({ id, name, description, packages, publisher }) => {
            // The first npm package counts. Packages of other registries are passed over, since
            // the command below is npx.
            const npmName = packages.find(({ registry }) => registry === 'npm')?.name;
            // The template is spread first, so the four values of the server replace its own and
            // the rest stays, the id included. For the package 'mcp-maps' the form starts with
            // `npx -y mcp-maps`, where -y keeps npx from asking before it installs.
            return (
              <li key={id} className="flex items-start gap-3 px-4 py-3">
                <div className="grid min-w-0 flex-1 gap-0.5 wrap-anywhere">
                  <p className="font-semibold">{name}</p>
                  <p className="line-clamp-2 text-ui text-ink-2">{description}</p>
                  <p className="flex flex-wrap gap-x-2 text-small text-ink-3">
                    {npmName && <code className="font-mono">{npmName}</code>}
                    {publisher.name && <span>by {publisher.name}</span>}
                    {!npmName && <span>No npm package metadata - manual setup required.</span>}
                  </p>
                </div>
                {npmName ? (
                  <Button
                    size="sm"
                    aria-label={`Add ${name}`}
                    onClick={() =>
                      onSelect({
                        ...CUSTOM_TEMPLATE,
                        name,
                        description,
                        command: 'npx',
                        args: ['-y', npmName],
                      })
                    }
                  >
                    Add
                  </Button>
                ) : (
                  <Button size="sm" disabled>
                    Unsupported
                  </Button>
                )}
              </li>
            );
          })}
        </ul>
      </Sheet>
    </>
  );
}
