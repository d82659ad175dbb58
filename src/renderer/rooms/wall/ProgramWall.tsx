/*
 * Lays out the panel beside the conversation: a strip of tabs, and below it the content of the
 * active one. The tab list joins the standard tabs, the pinned ones and the object being peeked
 * at, while the room's wall state holds which id is selected. Content is chosen from that id or
 * from the tab's object ref, with the results wall as the fallback. Saving to knowledge is started
 * inside the content but held here, so its editor stays when the tab changes.
 */
import { useRef, useState, type ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { useKeptScroll } from '#renderer/ui/wayBack.ts';
import { tabId } from '#shared/rooms/index.ts';
import { useRoom } from '../screen/roomContext.ts';
import { ProgramKnowledgeEditor } from '../timeline/ProgramKnowledgeEditor.tsx';
import { ProgramResultsWall } from './ProgramResultsWall.tsx';
import { ProgramWallTabs } from './ProgramWallTabs.tsx';
import { useRoomEmailChannel } from './useRoomEmailChannel.ts';
import { RoomDocuments, WallObject, type SaveToKnowledge } from './WallDocuments.tsx';
import { isRecordResolved, wallCards } from './wallOrder.ts';
import {
  CHANNELS_TAB_ID,
  channelsEarned,
  labelFor,
  parseTabId,
  wallPanes,
  wallTabsFor,
  type ShownTab,
} from './wallTabs.ts';

/** Whether the wall has a Channels tab; undefined while that is not known. */
export function useHasChannels(): boolean | undefined {
  const { program, workspaceId, view } = useRoom();
  const email = useRoomEmailChannel(program, workspaceId, wallPanes.Channels !== undefined);
  // A view with its own Channels answers true at once. Otherwise the answer depends on the email
  // channel, and stays undefined while that is undefined.
  return view.Channels !== undefined || (email && channelsEarned({ email }));
}

function useShownTabs(): ShownTab[] {
  const { key, results, wall } = useRoom();
  const { peek } = wall;
  const pinned = api.programs.roomExtras.useQuery(key).data?.wallTabs ?? [];
  // Without a peek the query is disabled, so the fallback ref only satisfies the input's type and
  // is not requested.
  const peeked = api.programs.wallObject.useQuery(
    { ...key, ref: peek?.ref ?? { kind: 'artifact', id: '' } },
    { enabled: peek !== undefined },
  );
  // Counts cards after folding and without the resolved ones: five results, of which one is a
  // folded copy and another is resolved, give 3.
  const workCount = wallCards(results, []).filter(({ item }) => !isRecordResolved(item)).length;
  const params = peek && { ref: peek.ref };
  return [
    ...wallTabsFor({ email: undefined }, { standard: useHasChannels(), workCount }).filter(
      ({ id }) => id !== 'activity' || wallPanes.Activity,
    ),
    ...pinned.flatMap((tab) => {
      // A pinned tab whose id cannot be parsed is left out. The parsed fields are spread last and
      // win over the stored ones.
      const parsed = parseTabId(tab.id);
      return parsed ? [{ ...tab, ...parsed }] : [];
    }),
    ...(params
      ? [
          {
            id: tabId('object', params),
            kind: 'object',
            params,
            title: peeked.data?.title,
            origin: peek.origin,
            pinned: false,
          } as const,
        ]
      : []),
  ];
}

type Saving = Parameters<SaveToKnowledge>[0];

/** The panel beside a room's conversation. */
export function ProgramWall() {
  const { wall, view } = useRoom();
  const tabs = useShownTabs();
  const [saving, setSaving] = useState<Saving>();
  const { Activity } = wallPanes;
  // The shared pane takes precedence over the one the room's view brings.
  const Channels = wallPanes.Channels ?? view.Channels;
  const active = tabs.find(({ id }) => id === wall.tab);
  // A selected id that is not among the tabs, such as a peek since closed, falls back to the work
  // queue.
  const activeId = active?.id ?? 'queue';

  // An object ref is tested first, since such tabs have ids of their own. A tab whose pane is not
  // available ends at the results wall, as does an unknown id.
  function content() {
    if (active?.params.ref)
      return <WallObject source={active.params.ref} pinned={active.pinned} onSave={setSaving} />;
    if (activeId === 'documents') return <RoomDocuments />;
    if (activeId === 'activity' && Activity) return <Activity />;
    if (activeId === CHANNELS_TAB_ID && Channels) return <Channels />;
    return <ProgramResultsWall onSave={setSaving} />;
  }

  return (
    <div className="grid min-h-0 grid-cols-1 grid-rows-[auto_minmax(0,1fr)]">
      <ProgramWallTabs
        tabs={tabs}
        activeId={activeId}
        onSelect={wall.selectTab}
        onClose={wall.closeWallTab}
      />
      <Pane key={activeId} id={activeId} label={active ? (active.title ?? labelFor(active)) : 'Work'}>
        <h2 className="sr-only">{active?.title ?? 'Work'}</h2>
        <div>{content()}</div>
      </Pane>
      {saving && <SaveToRoomKnowledge result={saving} onClose={() => setSaving(undefined)} />}
    </div>
  );
}

/**
 * The caller keys this by tab id, so each tab mounts a fresh box and its scroll position is kept
 * under its own id.
 */
function Pane({ id, label, children }: { id: string; label: string; children: ReactNode }) {
  const box = useRef<HTMLDivElement>(null);
  useKeptScroll(box, id);
  return (
    <Sheet
      ref={box}
      role="tabpanel"
      tabIndex={0}
      aria-label={label}
      className="max-h-full self-start overflow-y-auto"
    >
      {children}
    </Sheet>
  );
}

/** What has been saved before is edited, not saved a second time. */
function SaveToRoomKnowledge({ result, onClose }: { result: Saving; onClose: () => void }) {
  const { key, program } = useRoom();
  const kept = api.programs.roomKnowledge.useQuery(key, { staleTime: 0 });
  // Shows nothing until the list has been fetched anew. A cached list could lack a recent save,
  // and the editor would then open as if nothing were stored.
  if (!kept.isFetchedAfterMount) return null;
  // Kind and id must both match, as the id alone does not say which kind of source it belongs to.
  const saved = kept.data?.find(({ source }) => source.kind === result.kind && source.id === result.id);
  return (
    <ProgramKnowledgeEditor
      {...key}
      target={{ result, saved }}
      programName={program.name}
      onClose={onClose}
      onSaved={onClose}
    />
  );
}
