/*
 * Lists the packs that can be added as rooms, marks those whose keywords occur in the owner's
 * description, and opens one row at a time to show what it brings. The open pack is held in the
 * address, and each row holds its own installation. Adding a pack refreshes the cached lists, from
 * which the row learns that it is installed; then its readiness is asked for and a link to its
 * room appears. The description of a matching pack travels along that link to the room.
 */
import type { inferRouterOutputs } from '@trpc/server';
import { BookOpen, Bot, ChevronDown, KeyRound, type LucideIcon } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { Link, useSearchParams } from 'react-router';
import type { AppRouter } from '#main/router/index.ts';
import { playbookPath } from '#renderer/playbooks/PlaybooksLayout.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { cn } from '#renderer/ui/cn.ts';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { CardError } from '../setup/SetupCard.tsx';
import { FinishSetupPanel, ReadinessBadge } from './packReadiness.tsx';

type Pack = inferRouterOutputs<AppRouter>['solutionPacks']['list'][number];

/**
 * Short enough to show a connection coming up; `useReadiness` polls at this pace only while an
 * item is unverified.
 */
const WHILE_CONNECTING_MS = 3000;

/** The ready-made rooms. The address's `pack` names the one that is open. */
export function ReadyMadePrograms({ intent, heading }: { intent: string; heading: string }) {
  const workspaceId = useActiveProjectId();
  // A toggle sets the query to this one pack, or to nothing. It replaces the history entry, so
  // going back leaves the page rather than stepping through rows.
  const [query, setQuery] = useSearchParams();
  const { data, error, refetch } = api.solutionPacks.list.useQuery({ workspaceId }, { staleTime: 0 });
  const asked = data?.find(({ id }) => id === query.get('pack'));
  // A pack with `listedWith` has no row of its own. If the address names such a pack, the row that
  // it is listed with opens; an unknown id opens none.
  const openId = asked?.listedWith ?? asked?.id;
  // Both sides are lowered, and a keyword counts wherever it occurs, also inside a longer word:
  // "order" matches "Late sign orders".
  const words = intent.toLowerCase();
  return (
    <PageGroup title={heading} className="mt-8">
      <Sheet className="divide-y divide-line">
        {!data &&
          (error ? <ErrorState text={error.message} onRetry={() => void refetch()} /> : <LoadingRows />)}
        {data
          ?.filter(({ listedWith }) => !listedWith)
          .map((pack) => (
            <ReadyMadeRow
              key={pack.id}
              pack={pack}
              isOpen={pack.id === openId}
              isMatch={pack.missionKeywords.some((keyword) => words.includes(keyword.toLowerCase()))}
              intent={intent}
              onToggle={() => setQuery(pack.id === openId ? {} : { pack: pack.id }, { replace: true })}
            />
          ))}
      </Sheet>
    </PageGroup>
  );
}

interface ReadyMadeRowProps {
  pack: Pack;
  isOpen: boolean;
  /**
   * Earns the row its outline and pill, and lets the owner's words go along to the room.
   */
  isMatch: boolean;
  intent: string;
  onToggle: () => void;
}

function ReadyMadeRow({ pack, isOpen, isMatch, intent, onToggle }: ReadyMadeRowProps) {
  // Kept by the row, so that closing it neither forgets an installation nor allows a second one.
  const install = useInstall();
  // Asked for only while the row is open and the pack installed. Until it answers, and in a closed
  // row, the badge goes by the readiness that came with the list.
  const { data: fresh } = useReadiness(pack, isOpen);
  return (
    <div
      className={cn(
        'text-ui -outline-offset-1 first:rounded-t-3 last:rounded-b-3',
        isOpen ? 'outline outline-line-2' : isMatch && 'outline outline-accent-ink',
      )}
    >
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="flex w-full items-center gap-3 rounded-[inherit] px-4 py-3 text-left hover:bg-hover"
      >
        <span className="grid min-w-0 flex-1 gap-0.5">
          <span className="flex items-center gap-2 font-semibold">
            {pack.name}
            {isMatch && <Pill tone="running">Close match</Pill>}
          </span>
          <span className="line-clamp-2 text-ink-2">{pack.tagline}</span>
        </span>
        {pack.installed ? (
          <ReadinessBadge readiness={(isOpen && fresh) || pack.readiness} />
        ) : (
          <Pill>Available</Pill>
        )}
        <ChevronDown className={cn('text-ink-3 transition-transform', isOpen && 'rotate-180')} />
      </button>
      {isOpen && <PackDetails pack={pack} install={install} said={isMatch ? intent : undefined} />}
    </div>
  );
}

/**
 * The row and its details both call this with the same input, so they share one cached answer.
 */
function useReadiness({ id: packId, installed }: Pack, isShown: boolean) {
  return api.solutionPacks.readiness.useQuery(
    { workspaceId: useActiveProjectId(), packId },
    {
      enabled: installed && isShown,
      // The owner comes back here from the settings, and a new pack's connections come up by themselves.
      staleTime: 0,
      // Worked out anew after each answer, so polling ends by itself once no item is unverified.
      refetchInterval: ({ state }) =>
        state.data?.items.some((item) => item.state === 'unverified') ? WHILE_CONNECTING_MS : false,
    },
  );
}

function useInstall() {
  const utils = api.useUtils();
  return api.solutionPacks.install.useMutation({
    // Returning the promise keeps the mutation pending until the lists on screen have been fetched
    // again. The button is therefore not free while the row still shows the pack as not installed.
    onSuccess: () =>
      Promise.all([
        utils.solutionPacks.invalidate(),
        utils.programs.invalidate(),
        utils.agents.invalidate(),
        utils.playbooks.invalidate(),
        utils.connections.invalidate(),
      ]),
  });
}

/**
 * `icon` is renamed because JSX takes a lower-case tag for an HTML element. The `title` gives the
 * full text when the line is cut off.
 */
function CreatedRow({ icon: Icon, title, sub }: { icon: LucideIcon; title: string; sub: string }) {
  return (
    <li className="flex gap-2.5">
      <Icon className="mt-0.5 shrink-0 text-ink-3" />
      <div className="min-w-0">
        <p title={title} className="truncate font-medium">
          {title}
        </p>
        <p className="text-small text-ink-2">{sub}</p>
      </div>
    </li>
  );
}

interface PackDetailsProps {
  pack: Pack;
  install: ReturnType<typeof useInstall>;
  /** What led the owner to it, for the room's first question. */
  said: string | undefined;
}

/**
 * Both flags are about the pack as a whole, so each of its prerequisites gets the same words.
 */
function needOf({
  keysAreOptional,
  isConnected,
}: {
  keysAreOptional: boolean;
  isConnected: boolean;
}): string {
  // Comes first: a connected pack says so even when its keys are optional.
  if (isConnected) return 'Connected';
  return keysAreOptional ? 'It runs without' : 'Needed before it can run';
}

function PackDetails({ pack, install, said }: PackDetailsProps) {
  const workspaceId = useActiveProjectId();
  const { id: packId, name, installed } = pack;
  const ofPack = { workspaceId, packId };
  // Not tied to `installed`, as the owner should see what a pack brings before adding it.
  const { data: details, error } = api.solutionPacks.getById.useQuery(ofPack);
  // Shown whenever this is mounted, as the row draws it only while open; `installed` still holds
  // the query back.
  const { data: readiness } = useReadiness(pack, true);
  const { data: programs } = api.programs.list.useQuery({ workspaceId });
  // Undefined until the programs have loaded, and when no room has this pack. The link to the room
  // waits for it.
  const room = programs?.find((program) => program.installedPackIds.includes(packId));
  const box = useRef<HTMLDivElement>(null);
  const toRoom = useRef<HTMLAnchorElement>(null);
  // True only if the pack was not installed when the details opened. Opening one that was already
  // there must not move the focus.
  const isFollowed = useRef(!installed);
  // The two come from separate queries and may arrive in either order, so the focus waits for
  // both.
  const hasRoom = installed && room !== undefined;
  // "Reinstall" takes the pressed button's place: a second Enter should open the room, not install it again.
  useEffect(() => {
    if (!hasRoom || !isFollowed.current) return;
    // Cleared before the check below, so there is one chance to move the focus, and later
    // refreshes leave it alone.
    isFollowed.current = false;
    // Only if the focus is still in these details. An owner who has moved on keeps their place.
    if (box.current?.contains(document.activeElement)) toRoom.current?.focus();
  }, [hasRoom]);
  // It grows with each of these, and its buttons are to stay in view.
  const parts = [details, readiness, install.data].filter(Boolean).length;
  // Runs when the count changes, from 0 up to 3 as the contents, the readiness and the result of
  // an installation come in.
  useEffect(() => {
    // The parent is the whole row, heading included. `nearest` scrolls no further than needed, and
    // not at all if the row is already in view.
    if (parts > 0) box.current?.parentElement?.scrollIntoView({ block: 'nearest' });
  }, [parts]);

  return (
    <div ref={box} className="grid grid-cols-1 gap-3 border-t border-line p-4">
      <p className="text-ink-2">{pack.description}</p>
      <ul className="grid grid-cols-1 gap-2">
        {details?.agents.map((agent) => (
          <CreatedRow key={agent.name} icon={Bot} title={agent.name} sub={agent.role} />
        ))}
        {details?.playbooks.map((playbook) => (
          <CreatedRow key={playbook.name} icon={BookOpen} title={playbook.name} sub={playbook.description} />
        ))}
        {!installed &&
          details?.prerequisites.map((need) => (
            <CreatedRow key={need} icon={KeyRound} title={need} sub={needOf(details)} />
          ))}
      </ul>
      <p role="status" className="font-medium empty:hidden">
        {install.data && `${name} ${install.data.alreadyInstalled ? 'is up to date' : 'was added'}.`}
        {install.data?.missingCredential && ' It still needs a key.'}
      </p>
      {installed && readiness && <FinishSetupPanel {...ofPack} readiness={readiness} />}
      <CardError message={(install.error ?? error)?.message} />
      <div className="flex flex-wrap items-center justify-end gap-2">
        {!installed && <p className="mr-auto text-ink-2">Nothing runs until you say so.</p>}
        <Button
          variant={installed ? 'quiet' : 'accent'}
          pending={install.isPending}
          onClick={() => install.mutate(ofPack)}
        >
          {installed ? 'Reinstall' : `Add ${name}`}
        </Button>
        {details?.landingPlaybookId && (
          <Link to={playbookPath(details.landingPlaybookId)} className={buttonStyles()}>
            Open workflow
          </Link>
        )}
        {room && (
          <Link ref={toRoom} to={room.route} state={{ said }} className={buttonStyles({ variant: 'accent' })}>
            Open room
          </Link>
        )}
      </div>
    </div>
  );
}
