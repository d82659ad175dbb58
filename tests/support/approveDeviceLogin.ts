/** Fills in the account service's page as the owner's browser would. */
export async function approveDeviceLogin(
  address: string,
  person: { name: string; email: string },
): Promise<void> {
  const markup = await (await fetch(address)).text();
  const formToken = /name="formToken" value="([^"]+)"/.exec(markup)?.[1] ?? '';
  await fetch(address, {
    method: 'POST',
    body: new URLSearchParams({ formToken, ...person }),
    headers: { 'Sec-Fetch-Site': 'same-origin', Origin: 'null' },
  });
}
