/** The shape of the form that is coming. */
export function ModeLoading({ name }: { name?: string }) {
  // With a name, the real heading shows at once and only the rest pulses; without one a bar takes
  // its place. The status role and its label speak for the bars, which hold no text for a screen
  // reader.
  return (
    <div role="status" aria-busy="true" aria-label="Loading…" className="grid gap-3">
      <div className="flex items-center gap-2.5">
        <div className="size-7 animate-pulse rounded-full bg-line" />
        <div className="grid flex-1 gap-1.5">
          {name ? (
            <b className="truncate">{name}</b>
          ) : (
            <div className="h-2.25 w-1/2 animate-pulse rounded-1 bg-line" />
          )}
          <div className="h-2.25 w-1/3 animate-pulse rounded-1 bg-line" />
        </div>
      </div>
      {[0, 1, 2].map((block) => (
        <div key={block} className="h-8 animate-pulse rounded-2 bg-line" />
      ))}
    </div>
  );
}
