/*
 * Mounts the recording hook in a window whose calls to the main process are collected, then
 * compares the whole list. Any extra call would therefore fail the test, not only a wrong one.
 */
import { useNavigate } from 'react-router';
import { expect, test, vi } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { BOUNDARY_ERROR_EVENT } from './ErrorBoundary.tsx';
import { useUsageRecording } from './useUsageRecording.ts';

function Recorded() {
  useUsageRecording();
  const navigate = useNavigate();
  // The session in this address must not reach the record: only the path and `view` are kept.
  return (
    <button type="button" onClick={() => void navigate('/?view=chat&session=s1')}>
      Chat
    </button>
  );
}

test('opened screens and new faults are recorded, without what the screens were about', async () => {
  const { screen, main } = await renderInWindow(<Recorded />);
  const recorded = () => main.calls.map(({ path, input }) => ({ [path.replace('analytics.', '')]: input }));
  await screen.getByRole('button').click();
  const views = [{ trackNavigation: { view: '/' } }, { trackNavigation: { view: '/?view=chat' } }];
  await vi.waitFor(() => expect(recorded()).toEqual(views));

  const detail = { message: 'Cannot read the schedule', stack: 'at Screen' };
  const fail = () => window.dispatchEvent(new CustomEvent(BOUNDARY_ERROR_EVENT, { detail }));
  fail();
  // The same message twice in a row counts as one fault.
  fail();
  await screen.unmount();
  // Unmounting has aborted the listeners, so this one adds nothing.
  fail();
  expect(recorded()).toEqual([...views, { trackError: detail }]);
});
