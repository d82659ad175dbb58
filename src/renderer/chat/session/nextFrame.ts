/** A hidden window draws no frames, and what it was told still has to be acted on. */
const LATEST_MS = 250;

/** Calls back once, with the next frame. What it returns takes the call back. */
export function nextFrame(callback: () => void): () => void {
  const stop = () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
  };
  const run = () => {
    stop();
    callback();
  };
  const frame = requestAnimationFrame(run);
  const timer = setTimeout(run, LATEST_MS);
  return stop;
}
