import { useEffect, useState } from 'react';
import { frameUrl } from '#shared/frameUrls.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { fetchFile } from './fetchFile.ts';

// oxlint-disable-next-line no-console -- the window has no other log
const warn = (error: unknown) => console.warn('The page could not be shown', error);

/** A stranger's page: its scripts run, but in an origin of their own. */
export function HtmlViewer({ url, html }: { url?: string; html?: string }) {
  const [fetched, setFetched] = useState<string>();
  useEffect(() => {
    if (!url) return;
    const closed = new AbortController();
    fetchFile(url, closed.signal)
      .then(async (response) => setFetched(await response.text()))
      .catch((error: unknown) => closed.signal.aborted || warn(error));
    return () => closed.abort();
  }, [url]);

  const address = usePreviewUrl(url ? fetched : html);
  if (!address) return null;
  return (
    <iframe
      // A frame that is given a new address adds a step to the window's history.
      key={address}
      title="HTML Document"
      sandbox="allow-scripts"
      src={frameUrl(address)}
      className="min-h-0 w-full flex-1 rounded-b-3 bg-white scheme-light"
    />
  );
}

/** The previous address stays until the next has come. No token outlives its viewer. */
function usePreviewUrl(html: string | undefined): string | undefined {
  const { client } = api.useUtils();
  const [url, setUrl] = useState<string>();
  useEffect(() => {
    if (!html) return;
    let isCurrent = true;

    const registered = client.previews.register.mutate({ html }).catch(warn);
    void registered.then((preview) => isCurrent && preview && setUrl(preview.url));
    return () => {
      isCurrent = false;
      registered
        .then(async (preview) => preview && client.previews.release.mutate({ token: preview.token }))
        .catch(warn);
    };
  }, [client, html]);
  return html ? url : undefined;
}
