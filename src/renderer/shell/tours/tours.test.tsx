/*
 * Runs the tours in a real browser page, since visibility, focus and the place of a card depend on
 * layout. `Home` stands in for a page with two of the home tour's targets, and `renderHome`
 * answers the calls that read and record which tours were seen. The tests then act as the owner
 * would and compare what appears with the `markPageTourSeen` calls that were made.
 */
import { useNavigate } from 'react-router';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { PAGE_TOUR_IDS } from '#shared/pageTours.ts';
import { PageTourHost } from './PageTourHost.tsx';
import { requestPageTour } from './pageTourRequests.ts';
import { TourOverlay } from './TourOverlay.tsx';
import { isTourable } from './waitForPage.ts';

test('what is scrolled out of view sideways cannot be pointed at', async () => {
  const { screen } = await renderInWindow(
    <div style={{ width: 200, overflowX: 'auto' }} data-testid="strip">
      <div style={{ width: 400, display: 'flex' }}>
        <i style={{ width: 100 }} id="first">
          1
        </i>
        <i style={{ width: 120 }} id="second">
          2
        </i>
      </div>
    </div>,
  );
  // The strip is 200 wide and the second element spans 100 to 220, so 100 of its 120 are in view.
  // That is above the 90 which three quarters of its width demand.
  expect(['#first', '#second'].map(isTourable)).toEqual([true, true]);
  screen.getByTestId('strip').element().scrollLeft = 40;
  // Scrolled by 40, the first element keeps 60 of its 100 and falls below 75, while the second now
  // lies at 60 to 180, fully in view.
  expect(['#first', '#second'].map(isTourable)).toEqual([false, true]);
  expect(isTourable('#third')).toBe(false);
});

const unseen = Object.fromEntries(PAGE_TOUR_IDS.map((id) => [id, false]));

/**
 * The compose box is fixed to the bottom so that its card, which belongs on top of it, has room
 * above. With `blocked` the page also shows the element named in the home tour's
 * `autoStartBlockedBy`.
 */
function Home({ blocked = false }: { blocked?: boolean }) {
  const navigate = useNavigate();
  return (
    <>
      <PageTourHost />
      {blocked && <p data-home-stack-card="setup">Take the tour</p>}
      <button type="button" onClick={() => void navigate('/settings')}>
        Leave
      </button>
      <div data-tour="briefings">Briefings</div>
      <div data-tour="compose" style={{ position: 'fixed', bottom: 0, width: 300 }}>
        Compose
      </div>
    </>
  );
}

function renderHome(status: Record<string, boolean>, blocked?: boolean) {
  // A copy for each render: marking a tour as seen changes later answers in this test, but not the
  // `unseen` object that the tests share.
  const seen = { ...status };
  return renderInWindow(<Home blocked={blocked} />, {
    answers: {
      'onboarding.getPageTourStatus': () => ({ ...seen }),
      'onboarding.markPageTourSeen': (input) => {
        seen[(input as { tourId: string }).tourId] = true;
        return { success: true };
      },
    },
  });
}
const seenCalls = ({ calls }: Awaited<ReturnType<typeof renderHome>>['main']) =>
  calls.filter(({ path }) => path === 'onboarding.markPageTourSeen').map(({ input }) => input);

test('an unseen tour is offered, walks over the page and is seen then', async () => {
  const { screen, main } = await renderHome(unseen);
  await screen.getByRole('button', { name: 'Show me around' }).click();
  const card = screen.getByRole('dialog', { name: 'Say what should get done' });
  // Two and not five, because the rail sections and the search are absent from this page and their
  // steps drop out.
  await expect.element(card, { timeout: 3000 }).toMatchTextContent('1 of 2');
  expect(accessibilityFindings(card.element())).toEqual([]);
  const compose = document.querySelector('[data-tour="compose"]')!.getBoundingClientRect();
  expect(card.element().getBoundingClientRect().bottom).toBeLessThan(compose.top);

  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByRole('dialog', { name: 'See what needs you' })).toBeVisible();
  await screen.getByRole('button', { name: 'Back' }).click();
  await expect.element(card).toBeVisible();
  // Walking forward and back records nothing yet; the tour is recorded as seen when it ends, here
  // with Escape.
  expect(seenCalls(main)).toEqual([]);
  await userEvent.keyboard('{Escape}');
  await expect.element(card).not.toBeInTheDocument();
  expect(seenCalls(main)).toEqual([{ tourId: 'home' }]);
});

test('a tour that is offered waits to be asked for, and ends with its page', async () => {
  const { screen, main } = await renderHome(unseen, true);
  // Longer than the 600 ms start delay and the 250 ms settling time together, so a tour that
  // started by itself would be showing by now.
  await new Promise((resolve) => setTimeout(resolve, 1200));
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
  // Sent first to show that a request for another page's tour does nothing here: the one recorded
  // at the end is "home".
  requestPageTour('studio');
  requestPageTour('home');
  await expect.element(screen.getByRole('dialog')).toBeVisible();
  // Clicks the DOM element directly, so it makes no difference whether the tour's overlay covers
  // the button.
  (screen.getByText('Leave').element() as HTMLElement).click();
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
  // The call may arrive after the dialog has gone, so it is polled for.
  await vi.waitFor(() => expect(seenCalls(main)).toEqual([{ tourId: 'home' }]));
});

test('a card that found no room beside one thing stands beside the next', async () => {
  // The tall element leaves 20 pixels free on each side, too little for a card. The small one ends
  // 60 pixels from the top, so a card placed anew beside it starts above 90, and one that kept its
  // earlier place could lie lower.
  const { screen } = await renderInWindow(
    <>
      <i id="tall" style={{ position: 'fixed', inset: 20 }} />
      <i id="small" style={{ position: 'fixed', top: 40, left: 40, width: 50, height: 20 }} />
      <TourOverlay
        onDone={() => {}}
        steps={[
          { element: '#tall', title: 'The list', description: 'It fills the page.' },
          { element: '#small', title: 'The button', description: 'It adds to it.', align: 'start' },
        ]}
      />
    </>,
  );
  await screen.getByRole('button', { name: 'Next' }).click();
  const card = screen.getByRole('dialog', { name: 'The button' });
  await expect.poll(() => Math.round(card.element().getBoundingClientRect().top)).toBeLessThan(90);
});

test('a tour that is declined goes at once and is not offered again', async () => {
  const { screen, main } = await renderHome(unseen);
  await screen.getByRole('button', { name: 'No, thanks' }).click();
  await expect.element(screen.getByText('First time here?')).not.toBeInTheDocument();
  expect(seenCalls(main)).toEqual([{ tourId: 'home' }]);
});

// The offer must not take the focus from a field that is being written in. Leaving the page
// without an answer counts as seen, just like declining.
test('whoever writes on a new page goes on writing, and is not asked again', async () => {
  const { screen, main } = await renderInWindow(
    <>
      <Home />
      <textarea autoFocus aria-label="Note" defaultValue="Keep track" />
    </>,
    {
      answers: {
        'onboarding.getPageTourStatus': () => unseen,
        'onboarding.markPageTourSeen': () => ({ success: true }),
      },
    },
  );
  await expect.element(screen.getByText('First time here?')).toBeVisible();
  await expect.element(screen.getByRole('textbox', { name: 'Note' })).toHaveFocus();
  (screen.getByText('Leave').element() as HTMLElement).click();
  await expect.element(screen.getByText('First time here?')).not.toBeInTheDocument();
  expect(seenCalls(main)).toEqual([{ tourId: 'home' }]);
});
