const START_DELAY_MS = 600;
const SETTLE_MS = 250;
const POLL_MS = 200;
const READY_TIMEOUT_MS = 10_000;

interface PageWait {
  /** The owner asked: it starts as soon as it can. */
  requested: boolean;
  isOnPage: () => boolean;
  isReady: () => boolean;
  begin: () => void;
}

/** Begins once the page is ready. Gives up when the owner leaves it, or when it takes too long. */
export function waitForPage({ requested, isOnPage, isReady, begin }: PageWait): () => void {
  const deadline = Date.now() + READY_TIMEOUT_MS;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const start = () => {
    if (isOnPage()) begin();
  };
  const check = () => {
    if (!isOnPage()) return;
    if (!isReady()) {
      if (Date.now() < deadline) timer = setTimeout(check, POLL_MS);
    } else if (requested) start();
    else timer = setTimeout(start, SETTLE_MS);
  };
  if (requested) check();
  else timer = setTimeout(check, START_DELAY_MS);
  return () => clearTimeout(timer);
}
