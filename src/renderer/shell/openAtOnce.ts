import type { createBrowserRouter } from 'react-router';

type Router = ReturnType<typeof createBrowserRouter>;
type Address = Router['state']['location'];

/**
 * Tells the page where a navigation leads, and not that it is on its way: for that, which nothing shows, the page would
 * draw every link of the screen that the owner leaves once more. `onOpen` hears of another screen before it is drawn.
 */
export function openAtOnce(router: Router, onOpen: (address: Address) => void): Router {
  let { pathname } = router.state.location;
  const subscribe: Router['subscribe'] = (tell) =>
    router.subscribe((state, change) => {
      if (state.navigation.state !== 'idle') return;
      if (state.location.pathname !== pathname) onOpen(state.location);
      ({ pathname } = state.location);
      tell(state, change);
    });
  return Object.create(router, { subscribe: { value: subscribe } }) as Router;
}
