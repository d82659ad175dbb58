const GREETINGS = {
  morning: ['Good morning.', 'Morning.', 'Rise and build.'],
  afternoon: ['Good afternoon.', 'Afternoon.', "How's the day going?"],
  evening: ['Good evening.', 'Evening.', 'Winding down?'],
};

/** The day's greeting: the same all day long, another one the next. */
export function greetingFor(now: Date): string {
  const hour = now.getHours();
  const pool = hour < 12 ? GREETINGS.morning : hour < 17 ? GREETINGS.afternoon : GREETINGS.evening;
  // In UTC, where every day has 24 hours.
  const dayOfYear =
    (Date.UTC(now.getFullYear(), now.getMonth(), now.getDate()) - Date.UTC(now.getFullYear(), 0, 0)) /
    86_400_000;
  return pool[dayOfYear % pool.length] ?? 'Hello.';
}
