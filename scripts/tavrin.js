// Some systems still bring a Node that cannot even read the rest, so this file is written for it.
if (parseInt(process.versions.node, 10) >= 18) {
  void import('./runJob.js');
} else {
  console.error(
    'Tavrin needs Node.js 18 or newer to set itself up, and this is ' +
      process.version +
      '. Install a newer one from https://nodejs.org/ and start again.',
  );
  process.exitCode = 1;
}
