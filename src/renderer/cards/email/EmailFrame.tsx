import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { ShowFullEmail } from './EmailTextFold.tsx';
import { watchEmailDocument } from './watchEmailDocument.ts';

export const INBOX_ORIGINAL_FRAME_HEIGHT = 420;
const UNMEASURED_HEIGHT = 120;

interface EmailFrameProps {
  /** Only ever what the main process has sanitized. */
  document: string;
  title: string;
  onOpenLink: (url: string) => void;
  onImageFailed: () => void;
}

/** A mail as its sender laid it out, in a frame that can run, send and open nothing. */
export function EmailFrame({ document: html, title, onOpenLink, onImageFailed }: EmailFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [loaded, setLoaded] = useState<{ html: string; mail: Document | null }>();
  const [measured, setMeasured] = useState<{ mail: Document; height: number }>();
  const [expanded, setExpanded] = useState(false);
  const mail = loaded?.html === html ? loaded.mail : null;
  const height = measured?.mail === mail ? measured.height : 0;
  const folded = !expanded && height > INBOX_ORIGINAL_FRAME_HEIGHT;

  const openLink = useEffectEvent(onOpenLink);
  const imageFailed = useEffectEvent(onImageFailed);
  useEffect(() => {
    if (!mail) return;
    return watchEmailDocument(mail, {
      openLink: (url) => openLink(url),
      imageFailed: () => imageFailed(),
      measured: (next) => setMeasured({ mail, height: next }),
    });
  }, [mail]);

  useEffect(() => {
    if (!mail || !folded) return;
    const { style } = mail.documentElement;
    style.setProperty('overflow', 'hidden', 'important');
    return () => void style.removeProperty('overflow');
  }, [mail, folded]);

  function unfold() {
    setExpanded(true);
    frame.current?.focus({ preventScroll: true });
  }

  return (
    <div>
      <div className="overflow-hidden rounded-2 border border-line bg-[white] p-3">
        <iframe
          ref={frame}
          title={title}
          // Same origin lets this page reach in. Never add scripts: together they would let the mail reach out.
          sandbox="allow-same-origin"
          referrerPolicy="no-referrer"
          srcDoc={html}
          className="block w-full bg-[white] scheme-light"
          style={{ height: folded ? INBOX_ORIGINAL_FRAME_HEIGHT : height || UNMEASURED_HEIGHT }}
          onLoad={({ currentTarget }) => setLoaded({ html, mail: currentTarget.contentDocument })}
        />
      </div>
      {folded && <ShowFullEmail onClick={unfold} />}
    </div>
  );
}
