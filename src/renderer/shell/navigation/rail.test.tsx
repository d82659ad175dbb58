import { useState } from 'react';
import { useLocation } from 'react-router';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { CrewPickerPopover } from './CrewPickerPopover.tsx';
import { directSection } from './directSection.ts';
import { navigationGroups } from './navigationGroups.ts';
import { NavigationRail } from './NavigationRail.tsx';
import { PanelEdge } from './PanelEdge.tsx';

const programs = [
  {
    id: 'books',
    name: 'Bookkeeping',
    installed: true,
    route: '/programs/books',
    roomHandle: 'books',
    needsInput: 2,
  },
];
const threads = [{ agentId: 'a1', name: 'Odile', avatar: null, programs: [], unread: true, needsInput: 0 }];

function Rail({ collapsed = false }: { collapsed?: boolean }) {
  const [picking, setPicking] = useState(false);
  const direct = directSection(threads, {
    onMessageColleague: () => setPicking((open) => !open),
    colleaguePicker: picking ? (
      <CrewPickerPopover
        colleagues={[{ agentId: 'a 2', name: 'Suri', role: null, avatar: null }]}
        onNavigate={() => setPicking(false)}
      />
    ) : null,
    menuOf: () => 'Close conversation',
  });
  const groups = navigationGroups({ roomsLayout: true, programs });
  return (
    <div style={{ display: 'flex', height: 600 }}>
      <NavigationRail
        groups={[...groups, { heading: '', items: direct }]}
        activeId="program-books"
        collapsed={collapsed}
        top={null}
      />
      <output>{useLocation().pathname}</output>
    </div>
  );
}

test.each([false, true])('entries are named and readable (collapsed: %s)', async (collapsed) => {
  const { screen } = await renderInWindow(<Rail collapsed={collapsed} />);
  const room = screen.getByRole('link', { name: 'Bookkeeping 2 waiting on you' });
  await expect.element(room).toHaveAttribute('aria-current', 'page');
  await expect.element(screen.getByRole('link', { name: /^Rooms.*needs your input/ })).toBeVisible();
  await expect.element(screen.getByRole('link', { name: /Odile.*unread/ })).toBeVisible();
  expect(accessibilityFindings(screen.container)).toEqual([]);
});

test('in a low window the entry of the open screen is scrolled to', async () => {
  const groups = navigationGroups({ roomsLayout: true, programs });
  const { screen } = await renderInWindow(
    <div style={{ display: 'flex', height: 320 }}>
      <NavigationRail groups={groups} activeId="skills" collapsed top={null} />
    </div>,
  );
  await expect.element(screen.getByRole('link', { name: 'Skills' })).toBeInViewport({ ratio: 1 });
});

test.each([420, 600, 620])(
  'of more rooms than fit into %i pixels, none fades away in the middle',
  async (height) => {
    const rooms = Array.from({ length: 12 }, (_, place) => ({
      ...programs[0]!,
      id: `${place}`,
      name: `Room ${place}`,
    }));
    const groups = navigationGroups({ roomsLayout: true, programs: rooms });
    const { screen } = await renderInWindow(
      <div style={{ display: 'flex', height }}>
        <NavigationRail groups={groups} activeId="home" collapsed={false} top={null} />
      </div>,
    );
    const first = screen.getByRole('link', { name: /^Room 0/ }).element();
    const entryHeight = first.getBoundingClientRect().height;
    const list = first.closest('section')?.parentElement;
    await vi.waitFor(() => {
      const shade = (list?.getBoundingClientRect().bottom ?? 0) - 16;
      expect((shade - first.getBoundingClientRect().top) % entryHeight).toBeCloseTo(0);
    });
  },
);

test('a flag sticks out of the rail without being cut', async () => {
  const { screen } = await renderInWindow(<Rail />);
  const flagElement = screen.getByTitle('2 waiting on you').element();
  const rail = screen.getByRole('navigation', { name: 'Main' }).element().getBoundingClientRect();
  await vi.waitFor(() => expect(flagElement.getBoundingClientRect().right).toBeGreaterThan(rail.right + 8));
  const flag = flagElement.getBoundingClientRect();
  expect(document.elementFromPoint(rail.right + 4, flag.top + flag.height / 2)?.textContent).toContain('2');
});

test('an entry explains itself beside the rail', async () => {
  const { screen } = await renderInWindow(<Rail />);
  await screen.getByRole('link', { name: 'Workflows' }).hover();
  await expect.element(screen.getByRole('tooltip')).toMatchTextContent('How recurring work is done');
});

test('a colleague is chosen from the section heading', async () => {
  const { screen } = await renderInWindow(<Rail />);
  await screen.getByRole('button', { name: 'Message a colleague' }).click();
  await screen.getByRole('link', { name: 'Suri' }).click();
  await expect.element(screen.getByRole('status')).toHaveTextContent('/programs/direct/a%202');
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
});

test('a conversation has a menu of its own', async () => {
  const { screen } = await renderInWindow(<Rail />);
  await screen.getByRole('button', { name: 'Odile options' }).click({ force: true });
  await expect.element(screen.getByRole('menu')).toHaveTextContent('Close conversation');
});

async function renderPanel(initiallyCollapsed: boolean) {
  const changes = vi.fn<(collapsed: boolean) => void>();
  function Panel() {
    const [collapsed, setCollapsed] = useState(initiallyCollapsed);
    return (
      <div style={{ display: 'flex', height: 200, position: 'fixed', left: 100, top: 0 }}>
        <div style={{ width: collapsed ? 0 : 240 }} />
        <PanelEdge
          label="Rooms panel"
          collapsed={collapsed}
          onCollapsedChange={(next) => {
            changes(next);
            setCollapsed(next);
          }}
        />
      </div>
    );
  }
  const { screen } = await renderInWindow(<Panel />);
  const edge = screen.getByRole('separator', { name: 'Rooms panel' }).element() as HTMLElement;
  // Capturing needs a real pointer, which a made-up event does not have.
  edge.setPointerCapture = () => {};
  const point = (type: string, clientX: number) =>
    edge.dispatchEvent(new PointerEvent(type, { bubbles: true, clientX, pointerId: 1 }));
  return { edge, changes, point };
}

test('the edge opens and closes its panel as the pointer crosses the line', async () => {
  const { edge, changes, point } = await renderPanel(false);
  point('pointerdown', 340);
  expect(document.body.style.cursor).toBe('col-resize');
  point('pointermove', 338);
  expect(changes).not.toHaveBeenCalled();
  for (const clientX of [300, 219, 150, 221, 340, 200]) {
    point('pointermove', clientX);
    await expect.element(edge).toHaveAttribute('aria-valuenow', clientX < 220 ? '0' : '1');
  }
  expect(changes.mock.calls.flat()).toEqual([true, false, true]);
  point('lostpointercapture', 200);
  expect(document.body.style.cursor).toBe('');
  point('pointermove', 340);
  expect(changes).toHaveBeenCalledTimes(3);
});

test('a small movement changes nothing, even on the closed side of the line', async () => {
  const { changes, point } = await renderPanel(true);
  point('pointerdown', 400);
  point('pointermove', 402);
  expect(changes).not.toHaveBeenCalled();
});

test('the edge works by keyboard', async () => {
  const { edge, changes } = await renderPanel(true);
  edge.focus();
  await userEvent.keyboard('{ArrowLeft}{Enter}{ArrowRight}{ArrowLeft}{ }');
  expect(changes.mock.calls.flat()).toEqual([false, true, false]);
});
