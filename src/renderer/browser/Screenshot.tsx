import { api } from '#renderer/shell/procedures/index.ts';

/** A picture that the browser took after a step. Its file never changes, but goes after some days. */
export function Screenshot({ path }: { path: string }) {
  const { data, isError } = api.browser.readScreenshot.useQuery(
    { path },
    { staleTime: Infinity, retry: false, retryOnMount: false, refetchOnWindowFocus: false },
  );
  return (
    <div className="grid aspect-64/45 overflow-hidden rounded-2 border border-line bg-well">
      {data && (
        <img
          src={`data:${data.mimeType};base64,${data.base64}`}
          alt="Latest page the browser showed"
          className="size-full min-h-0 object-cover object-top-left"
        />
      )}
      {isError && <p className="place-self-center text-small text-ink-3">Screenshot not available</p>}
    </div>
  );
}
