/*
 * Draws the daily totals it is given as one filled line over time. The value axis is hidden, so
 * amounts are read from the tooltip, one day at a time. The array is drawn as it stands: no day is
 * added, sorted or summed here.
 */
import { Area, AreaChart, CartesianGrid, Tooltip, XAxis, YAxis } from 'recharts';
import { formatCredits } from '#shared/schemas/credits.ts';

/** Read at noon, so that no time zone moves it to a neighbouring day. */
const dayLabel = (date: unknown) =>
  new Date(`${String(date)}T12:00:00`).toLocaleDateString(undefined, { month: 'short', day: 'numeric' });

/**
 * The tooltip receives just the hovered date and looks its total up in `days`, so dates must be
 * unique: of two entries for one date, it would show the first one's total. A single day gets a
 * dot, because a line through one point has no length to see.
 */
export function SpendChart({ days }: { days: { date: string; total: number }[] }) {
  return (
    <AreaChart
      responsive
      title="Daily spend"
      data={days}
      width="100%"
      height="100%"
      margin={{ top: 8, right: 6, left: 6, bottom: 0 }}
    >
      <CartesianGrid vertical={false} strokeDasharray="2 4" stroke="var(--line-2)" />
      <XAxis
        dataKey="date"
        tickFormatter={dayLabel}
        interval="preserveStartEnd"
        minTickGap={110}
        tickLine={false}
        stroke="var(--line-2)"
        tick={{ fill: 'var(--ink-2)', fontSize: 12 }}
      />
      <YAxis hide />
      <Tooltip
        isAnimationActive={false}
        cursor={{ stroke: 'var(--line-2)' }}
        content={({ active, label }) =>
          active && (
            <p className="rounded-2 bg-raised px-2.5 py-1.5 text-small shadow-2">
              {dayLabel(label)}{' '}
              <b className="ml-1 text-money-ink">
                {formatCredits(days.find(({ date }) => date === label)?.total)}
              </b>
            </p>
          )
        }
      />
      <Area
        dataKey="total"
        isAnimationActive={false}
        dot={days.length === 1}
        stroke="var(--money-ink)"
        strokeWidth={2}
        fill="var(--money-ink)"
        fillOpacity={0.1}
      />
    </AreaChart>
  );
}
