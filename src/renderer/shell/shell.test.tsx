/*
 * Checks the parts that surround the screens by mounting them in a window and watching DOM events,
 * the UI store and visible text. Listeners, console spies and styles on the body outlive what a
 * test renders, so they are taken away by a returned clean-up, by onTestFinished, in a finally
 * block or after each test. Changes that arrive later are awaited by polling, while the answer to
 * a dispatched event is read at once.
 */
import { lazy, useState } from 'react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { useFileDrop } from '#renderer/ui/useFileDrop.ts';
import { BOUNDARY_ERROR_EVENT, ErrorBoundary } from './ErrorBoundary.tsx';
import { PageHeader } from './PageHeader.tsx';
import { PointerEventsSafetyNet } from './PointerEventsSafetyNet.tsx';
import { refuseStrayFiles } from './refuseStrayFiles.ts';
import { suppressContextMenu } from './suppressContextMenu.ts';
import { useUIStore } from './uiStore.ts';
import { useSetPageContext } from './useSetPageContext.ts';

afterEach(() => {
  // The body is shared by the tests here. One that fails while the lock is on would otherwise
  // leave the next with a page that takes no clicks.
  document.body.style.pointerEvents = '';
});

test('a page that was left locked is unlocked, but not under an open layer', async () => {
  await renderInWindow(<PointerEventsSafetyNet />);
  const layer = document.createElement('div');
  // A bare element with this role and state stands for an open layer. It hangs on the body,
  // outside the rendered tree, so the test decides when it goes.
  layer.setAttribute('role', 'menu');
  layer.dataset.state = 'open';
  document.body.append(layer);
  document.body.style.pointerEvents = 'none';
  // That nothing happens cannot be polled for: the first look would pass. The pause gives the net
  // time to unlock wrongly.
  await new Promise((resolve) => setTimeout(resolve, 60));
  expect(document.body.style.pointerEvents).toBe('none');
  layer.remove();
  // With the layer gone nothing justifies the lock, and the net must notice the removal by itself.
  await vi.waitFor(() => expect(document.body.style.pointerEvents).toBe(''));
});

test("the browser's menu opens nowhere", async () => {
  const restore = suppressContextMenu(document);
  const { screen } = await renderInWindow(
    <div>
      <p>Plain</p>
      <input aria-label="Input" />
      <textarea aria-label="Area" />
      <div contentEditable suppressContentEditableWarning>
        <b>Editable</b>
      </div>
    </div>,
  );
  // dispatchEvent returns false when a listener prevented the default, so false means that no menu
  // opens. The event must bubble to reach the document and be cancelable to be refused.
  const opens = (element: Element) =>
    element.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));
  expect(opens(screen.getByText('Plain').element())).toBe(false);
  expect(opens(screen.getByLabelText('Input').element())).toBe(false);
  expect(opens(screen.getByLabelText('Area').element())).toBe(false);
  expect(opens(screen.getByText('Editable').element())).toBe(false);
  restore();
  // The same event now goes through, which shows that the refusals came from the listener and that
  // restoring removes it.
  expect(opens(screen.getByText('Plain').element())).toBe(true);
});

test('a file is refused where nothing takes it, and there alone', async () => {
  // The call installs the refusal at once; what it returns is the clean-up, kept for the end of
  // the test.
  onTestFinished(refuseStrayFiles(document));
  const take = vi.fn();
  function Taker() {
    return <p {...useFileDrop(take).dropTarget}>Here</p>;
  }
  const { screen } = await renderInWindow(
    <>
      <p>Elsewhere</p>
      <Taker />
    </>,
  );
  const drag = (type: string, text: string) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(['1'], 'prices.csv'));
    const event = new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer });
    screen.getByText(text).element().dispatchEvent(event);
    // Gives false when nobody handled the event, otherwise the drop effect. Expecting 'none'
    // therefore checks both that the default was prevented and that the pointer shows a refusal.
    return event.defaultPrevented && dataTransfer.dropEffect;
  };
  for (const type of ['dragover', 'drop']) {
    expect(drag(type, 'Elsewhere')).toBe('none');
    drag(type, 'Here');
  }
  // Four events were sent, and the drop on the taker alone may call it: neither its dragover nor
  // the two events elsewhere count.
  expect(take).toHaveBeenCalledOnce();
});

test('the page context follows the mounted screen', async () => {
  const context = () => useUIStore.getState().pageContext;
  function Agent({ id }: { id: string | null }) {
    useSetPageContext('agents', 'agent', id);
    return null;
  }
  function Chat() {
    useSetPageContext('chat');
    return null;
  }
  // Replaced by the state setter once Screens is drawn, so that the test can change screens from
  // outside React.
  let show: (screen: 'agent' | 'new' | 'chat' | 'none') => void = () => {};
  function Screens() {
    const [shown, setShown] = useState<Parameters<typeof show>[0]>('agent');
    show = setShown;
    if (shown === 'chat') return <Chat />;
    // 'agent' and 'new' draw the same component in the same place, so React keeps it mounted and
    // changes the id alone. That tests an update, while 'chat' tests one screen replacing another.
    return shown === 'none' ? null : <Agent id={shown === 'agent' ? 'a1' : null} />;
  }
  await renderInWindow(<Screens />);
  expect(context()).toEqual({ page: 'agents', entityType: 'agent', entityId: 'a1' });
  show('new');
  // toEqual treats an undefined property as absent, but an entityId of null would fail here.
  await vi.waitFor(() => expect(context()).toEqual({ page: 'agents', entityType: 'agent' }));
  show('chat');
  await vi.waitFor(() => expect(context()).toEqual({ page: 'chat' }));
  show('none');
  await vi.waitFor(() => expect(context()).toBeNull());
});

test('a page header explains its page', async () => {
  const { screen } = await renderInWindow(
    <>
      <PageHeader title="Rooms" description="Where your team works." actions={<a href="/new">New</a>} />
      <PageHeader title={<i>Quotes</i>} description="One room." />
      <PageHeader title="Plain" />
    </>,
  );
  await expect.element(screen.getByRole('heading', { name: 'Rooms', level: 1 })).toBeVisible();
  // Three headers give two buttons: the one without a description has none, and the action is a
  // link.
  expect(screen.getByRole('button').elements()).toHaveLength(2);
  // A title that is not plain text cannot name the button, so a general name is expected.
  await expect.element(screen.getByRole('button', { name: 'About this page' })).toBeVisible();
  await screen.getByRole('button', { name: 'About Rooms' }).hover();
  await expect.element(screen.getByRole('tooltip')).toHaveTextContent('Where your team works.');
});

test('a failure while drawing stays where it happened and can be tried again', async () => {
  // React reports caught drawing errors to the console, which would clutter the test output.
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const announced = vi.fn<(event: Event) => void>();
  window.addEventListener(BOUNDARY_ERROR_EVENT, announced);
  // Kept outside the component, so that the same component can succeed when it is drawn again.
  let broken = true;
  function Fragile() {
    if (broken) throw new Error('Cannot read the schedule');
    return <p>All is well</p>;
  }
  try {
    const { screen } = await renderInWindow(
      <>
        <ErrorBoundary>
          <Fragile />
        </ErrorBoundary>
        <ErrorBoundary fallback={<p>Elsewhere</p>}>
          <Fragile />
        </ErrorBoundary>
      </>,
    );
    await expect.element(screen.getByText('Cannot read the schedule')).toBeVisible();
    await expect.element(screen.getByText('Elsewhere')).toBeVisible();
    const [event] = announced.mock.calls[0] ?? [];
    // The announced stack is the error's own followed by React's component stack; [^] also matches
    // line breaks.
    expect((event as CustomEvent).detail).toEqual({
      message: 'Cannot read the schedule',
      stack: expect.stringMatching(/^Error: Cannot read[^]*\nComponent stack:[^]*Fragile/),
    });
    // This must come before the click, since trying again draws the component at once.
    broken = false;
    await screen.getByRole('button', { name: 'Try again' }).click();
    await expect.element(screen.getByText('All is well')).toBeVisible();
  } finally {
    window.removeEventListener(BOUNDARY_ERROR_EVENT, announced);
    log.mockRestore();
  }
});

test('trying again reads the page anew where a part of it could not be read', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  // React's lazy remembers a rejected load, so drawing the part again would fail the same way.
  // That is why a reload is expected here.
  const Missing = lazy(() => Promise.reject(new Error('Failed to fetch')));
  const reload = vi.fn();
  const { screen } = await renderInWindow(
    <ErrorBoundary reload={reload}>
      <Missing />
    </ErrorBoundary>,
  );
  await expect.element(screen.getByText('Failed to fetch')).toBeVisible();
  expect(reload).not.toHaveBeenCalled();
  await screen.getByRole('button', { name: 'Try again' }).click();
  await expect.poll(() => reload.mock.calls).toHaveLength(1);
});
