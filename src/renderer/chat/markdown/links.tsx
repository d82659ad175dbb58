import { Image as Picture } from 'lucide-react';
import { createContext, useContext, type MouseEvent, type ReactNode } from 'react';
import { isExternalWebUrl } from '#shared/externalUrl.ts';

const InLink = createContext(false);

interface LinkProps {
  href?: string;
  id?: string;
  className: string;
  children?: ReactNode;
}

export function Link({ href, ...rest }: LinkProps) {
  // To a footnote and back: the window's address stays as it is.
  const scroll = (event: MouseEvent) => {
    event.preventDefault();
    document.getElementById(decodeURIComponent(href?.slice(1) ?? ''))?.scrollIntoView({ block: 'center' });
  };
  return (
    <InLink value>
      {href?.startsWith('#') ? (
        <a {...rest} href={href} onClick={scroll} />
      ) : (
        <a {...rest} href={href} target="_blank" rel="noopener noreferrer" />
      )}
    </InLink>
  );
}

interface ImageAsLinkProps {
  src?: string;
  alt?: string;
  className: string;
}

/**
 * Stands for an image, which is never fetched: its address can carry whatever the writer has read to whoever
 * answers it, without a click. No spelling of an address is trusted to be a local one.
 */
export function ImageAsLink({ src = '', alt, className }: ImageAsLinkProps) {
  const isInLink = useContext(InLink);
  const url = URL.parse(src.startsWith('//') ? `https:${src}` : src);
  const label = (
    <>
      <Picture className="mr-1 inline size-3.5! align-[-2px]" />
      {alt?.trim() || url?.host || 'Image'}
    </>
  );
  if (isInLink || !url || !isExternalWebUrl(url.href)) return label;
  return (
    <Link href={url.href} className={className}>
      {label}
    </Link>
  );
}
