/** `Promise.all` for work whose results are told apart by name instead of position. */
export async function allNamed<Work extends object>(
  work: Work,
): Promise<{ [Name in keyof Work]: Awaited<Work[Name]> }> {
  const results = Object.entries(work).map(async ([name, part]) => [name, await part])
  return Object.fromEntries(await Promise.all(results))
}
