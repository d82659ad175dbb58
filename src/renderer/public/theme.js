// Runs before the first paint, so that a dark window never flashes light.
try {
  if (localStorage.getItem('tavrin-theme') === 'dark') document.documentElement.classList.add('dark');
} catch {
  // Without storage the window is light.
}
