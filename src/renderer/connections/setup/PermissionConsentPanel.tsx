/*
 * Compares the permissions an entry requests with those granted before, and shows the outcome for
 * consent. The form around the panel uses the same comparison to decide whether consent is needed
 * at all, so both follow one rule. The panel holds no state: its button submits the surrounding
 * form, which then passes `consented` back as true.
 */
import { Check, Square, SquareCheck } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';

type Permissions = Readonly<Record<string, unknown>>;

const PERMISSION_LABELS: Record<string, string> = {
  network: 'Network access',
  filesystem: 'File access',
  exec: 'Run programs',
  env: 'Environment',
  system: 'System',
};

const PERMISSION_DESCRIPTIONS: Record<string, string> = {
  network: 'Sends and receives data over the internet',
  filesystem: 'Reads and writes files on this computer',
  exec: 'Starts other programs on this computer',
  env: 'Reads the environment variables of this computer',
  system: 'Reads and changes settings of this computer',
};

/**
 * A permission without an entry in the tables is still listed, under its raw key.
 */
const labelOf = (key: string) => PERMISSION_LABELS[key] ?? key;
const descriptionOf = (key: string) => PERMISSION_DESCRIPTIONS[key] ?? 'Custom permission';
/**
 * Only a literal `true` counts as on; a permission set to false or to some other value is not
 * requested.
 */
const keysOn = (permissions: Permissions) =>
  Object.keys(permissions).filter((key) => permissions[key] === true);

/**
 * Without `previous` nothing is added or removed, so a first request is no change. An empty
 * `previous` differs: everything requested is then new.
 */
export function comparePermissions(permissions: Permissions, previous?: Permissions) {
  const requested = keysOn(permissions);
  const added = previous ? requested.filter((key) => !previous[key]) : [];
  // With `network` and `exec` granted before and `network` and `env` requested now, `added` is
  // `env`, `removed` is `exec`, and `hasChanged` is true.
  const removed = keysOn(previous ?? {}).filter((key) => !requested.includes(key));
  return { requested, added, removed, hasChanged: added.length + removed.length > 0 };
}

interface PermissionConsentPanelProps {
  permissions: Permissions;
  /**
   * Only the value `community` changes the look; others share one colour.
   */
  trust: string;
  consented: boolean;
  /** What the owner granted last time. */
  previousPermissions?: Permissions;
}

/** Its button sends the form that it stands in: whoever does that has consented. */
export function PermissionConsentPanel({
  permissions,
  trust,
  consented,
  previousPermissions,
}: PermissionConsentPanelProps) {
  const { requested, added, removed, hasChanged } = comparePermissions(permissions, previousPermissions);
  // Removed permissions alone don't bring the panel up. The form agrees: with nothing requested it
  // starts as consented and shows its own button.
  if (requested.length === 0) return null;
  // One icon for the whole list, as permissions are granted together and not one by one.
  const Box = consented ? SquareCheck : Square;
  const isCommunity = trust === 'community';
  return (
    <div
      className={cn('grid gap-1.5 rounded-2 p-3 text-ui', isCommunity ? 'bg-needs-tint' : 'bg-running-tint')}
    >
      <h3 className={cn('font-semibold', isCommunity ? 'text-needs-ink' : 'text-running-ink')}>
        {hasChanged ? 'Permission Changes' : 'Permission Review'}
      </h3>
      <p>
        {hasChanged
          ? 'This integration has updated its permission requirements:'
          : 'This integration requests the following permissions:'}
      </p>
      <ul className="grid gap-1">
        {requested.map((key) => (
          <li key={key} className={cn('flex gap-2', added.includes(key) && '-mx-1 rounded-1 bg-sheet p-1')}>
            <Box className="mt-px" />
            <span>
              <b>{labelOf(key)}</b> {added.includes(key) && '(new) '}— {descriptionOf(key)}
            </span>
          </li>
        ))}
        {removed.map((key) => (
          <li key={key} className="pl-6 text-ink-2">
            <del>
              {labelOf(key)} — {descriptionOf(key)}
            </del>
          </li>
        ))}
      </ul>
      {consented ? (
        <p role="status" className="mt-1 flex h-8 items-center gap-2 font-medium">
          <Check /> Permissions granted
        </p>
      ) : (
        <Button type="submit" variant="accent" className="mt-1 w-full">
          {hasChanged ? 'Approve Changes & Continue' : 'Grant All & Continue'}
        </Button>
      )}
    </div>
  );
}
