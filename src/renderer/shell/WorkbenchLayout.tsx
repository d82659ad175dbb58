/*
 * Builds the frame around the routed screen. Navigation data becomes groups of places, the direct
 * conversations are put in among them, and the one resulting list feeds the rail, the rooms panel,
 * the palette and the search for the active entry. The address and the window's width decide how
 * much room the rail and the panel get. The frame also moves the keyboard into a screen that was
 * chosen from the navigation.
 */
import { useLayoutEffect, useMemo, useRef, useState, type ReactNode } from 'react';
import { Outlet, useLocation } from 'react-router';
import { startTabAt } from '#renderer/ui/pageFocus.ts';
import { SkipButton } from '#renderer/ui/SkipButton.tsx';
import { useMediaQuery } from '#renderer/ui/useMediaQuery.ts';
import { KeptFor } from '#renderer/ui/wayBack.ts';
import { DataNotices } from './DataNotices.tsx';
import { ErrorBoundary } from './ErrorBoundary.tsx';
import { CrewPickerPopover } from './navigation/CrewPickerPopover.tsx';
import { directSection } from './navigation/directSection.ts';
import { DirectRowMenu } from './navigation/DirectRowMenu.tsx';
import { activeNavigationId, isOfTeam, navigationGroups } from './navigation/navigationGroups.ts';
import { NavigationRail } from './navigation/NavigationRail.tsx';
import { PanelEdge } from './navigation/PanelEdge.tsx';
import { ProgramMenuItems } from './navigation/ProgramMenuItems.tsx';
import { RoomsPanel } from './navigation/RoomsPanel.tsx';
import { useNavigationData } from './navigation/useNavigationData.ts';
import { WorkspaceButton } from './navigation/WorkspaceButton.tsx';
import { SearchButton } from './palette/SearchButton.tsx';
import { api } from './procedures/index.ts';
import { useActiveProjectId, useUIStore } from './uiStore.ts';
import { useScreensAhead } from './useScreensAhead.ts';
import { WindowTools } from './WindowTools.tsx';

/** The frame of every screen: the rail, the rooms panel beside it, the screen itself and what docks `beside` it. */
export function WorkbenchLayout({ beside }: { beside?: ReactNode }) {
  const { artifacts } = api.useUtils();
  const workspaceId = useActiveProjectId();
  // The one list that may be a megabyte. It is shown as it was read last while it is read anew.
  useScreensAhead(() => artifacts.list.prefetch({ workspaceId }, { gcTime: Infinity }));
  const { workspaceName, programs, directThreads, colleagues, waitingCount, isLoading } = useNavigationData();
  const { pathname, search, key } = useLocation();
  // 68.75rem is 1100 px at a root size of 16 px; a window of exactly that width is not narrow.
  const isNarrow = useMediaQuery('(width < 68.75rem)');
  const focusMode = useUIStore((ui) => ui.focusMode);
  // This holds the owner's choice alone. A tight window does not change it, so the rail returns to
  // it when there is room again.
  const [railCollapsed, setRailCollapsed] = useState(false);
  const [panelCollapsed, setPanelCollapsed] = useState(true);
  const [pickerOpen, setPickerOpen] = useState(false);
  // Kept here because the search button in the rail and the shortcut in `WindowTools` both change
  // it.
  const [paletteOpen, setPaletteOpen] = useState(false);
  const screen = useRef<HTMLDivElement>(null);
  const goToScreen = () => screen.current && startTabAt(screen.current);
  // Whoever chose a place by keyboard wants to be in it, not before the next of its neighbours.
  useLayoutEffect(() => {
    const { activeElement } = document;
    // The router gives the first location the key "default". Nobody has chosen a place yet, so the
    // focus stays where it is.
    if (key === 'default') return;
    // The body is active when nothing has the focus, for example after the focused element went
    // with the old screen. A field that the new screen has already focused keeps it.
    if (activeElement === document.body || activeElement?.closest('nav[data-places]')) goToScreen();
  }, [key]);

  const groups = useMemo(
    () =>
      navigationGroups({
        roomsLayout: true,
        programs,
        waitingCount,
        menuOf: ({ id, route }) => <ProgramMenuItems programId={id} route={route} />,
      }),
    [programs, waitingCount],
  );
  // The button toggles the picker, and going to a colleague closes it.
  const direct = directSection(directThreads, {
    onMessageColleague: () => setPickerOpen((open) => !open),
    colleaguePicker: pickerOpen ? (
      <CrewPickerPopover colleagues={colleagues} onNavigate={() => setPickerOpen(false)} />
    ) : null,
    menuOf: ({ agentId, unread }) => <DirectRowMenu agentId={agentId} unread={unread} />,
  });
  const isRooms = (heading: string) => heading === 'Rooms';
  // The direct conversations follow directly after Rooms as a group without a heading: Rooms, More
  // becomes Rooms, the direct ones, More. Without a Rooms group they are not listed at all.
  const withDirect = groups.flatMap((group) =>
    isRooms(group.heading) ? [group, { heading: '', items: direct }] : [group],
  );
  // The direct entries are searched too, so an open conversation can be marked as active.
  const activeId = activeNavigationId(
    withDirect.flatMap((group) => group.items),
    pathname,
    search,
  );
  // An open document needs the width, and so does a workflow's canvas.
  const isTight = isNarrow || pathname.startsWith('/artifacts/') || pathname === '/playbooks/new';
  // While the window is tight the rail stays collapsed whatever was chosen, and the button below
  // gets no toggle, since it would change nothing visible.
  const collapsed = isTight || railCollapsed;
  const roomsPanel = withDirect.filter(isOfTeam);
  // The slash keeps out an address that merely begins with the same letters, such as
  // /programs-old.
  const inRooms = pathname === '/programs' || pathname.startsWith('/programs/');

  // Focus mode takes away the rail but leaves `WindowTools` mounted, so its shortcuts go on
  // working. The boundary around the screen is keyed by the path: going elsewhere clears a caught
  // error and begins the screen afresh. What docks beside has a boundary of its own, so its
  // failure leaves the screen standing.
  return (
    <div className="flex h-full">
      <SkipButton label="Skip to the page" onClick={goToScreen} />
      {!focusMode && (
        <NavigationRail
          groups={withDirect}
          activeId={activeId}
          collapsed={collapsed}
          isLoading={isLoading}
          top={
            <>
              <WorkspaceButton
                name={workspaceName}
                collapsed={collapsed}
                onToggleRail={isTight ? undefined : () => setRailCollapsed(!railCollapsed)}
              />
              <SearchButton collapsed={collapsed} onClick={() => setPaletteOpen(true)} />
            </>
          }
        />
      )}
      <WindowTools places={withDirect} paletteOpen={paletteOpen} onPaletteOpenChange={setPaletteOpen} />
      {inRooms && !isNarrow && (
        <>
          <div className="flex shrink-0">
            {!panelCollapsed && <RoomsPanel groups={roomsPanel} activeId={activeId} />}
          </div>
          <PanelEdge label="Rooms panel" collapsed={panelCollapsed} onCollapsedChange={setPanelCollapsed} />
        </>
      )}
      <div ref={screen} className="flex min-w-0 flex-1">
        <div className="flex min-w-0 flex-1 flex-col">
          <DataNotices />
          {/* The documents' tabs, folders and chat stay while one document gives way to another. */}
          <ErrorBoundary key={pathname.startsWith('/artifacts') ? '/artifacts' : pathname}>
            <KeptFor value={workspaceId}>
              <Outlet />
            </KeptFor>
          </ErrorBoundary>
        </div>
        <ErrorBoundary>{beside}</ErrorBoundary>
      </div>
    </div>
  );
}
