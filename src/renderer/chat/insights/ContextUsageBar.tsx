interface ContextUsageBarProps {
  tokenCount: number;
  budget: number;
}

/** How much of what an agent can keep in view is taken. */
export function ContextUsageBar({ tokenCount, budget }: ContextUsageBarProps) {
  if (budget <= 0) return null;
  const percentage = Math.min(100, (tokenCount / budget) * 100);
  return (
    <div className="flex items-center gap-2 text-small text-ink-2">
      Context:
      <progress
        max={100}
        value={percentage}
        aria-label="Context used"
        className="h-1 min-w-16 flex-1 appearance-none overflow-hidden rounded-full [&::-webkit-progress-bar]:bg-line [&::-webkit-progress-value]:bg-ink-3"
      />
      {Math.round(percentage)}%
    </div>
  );
}
