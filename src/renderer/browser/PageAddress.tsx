import { Globe, Lock } from 'lucide-react';

/** Without the query, which is long and may hold a token, and without a user name that could pose as the site. */
function displayAddress(url: URL): string {
  return url.host ? url.host + url.pathname.replace(/\/$/, '') : url.protocol + url.pathname.slice(0, 40);
}

/** Where a page is. The lock promises an encrypted connection, so no other gets it. */
export function PageAddress({ address }: { address: string }) {
  const url = URL.parse(address);
  const Icon = url?.protocol === 'https:' ? Lock : Globe;
  return (
    <p title={address} className="flex min-w-0 items-center gap-1.5 text-small text-ink-2">
      <Icon className="size-3!" />
      <span className="truncate">{url ? displayAddress(url) : address}</span>
    </p>
  );
}
