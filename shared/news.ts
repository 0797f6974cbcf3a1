/**
 * The returned function tells whether a fact differs from the last one, so that the app logs it or tells the streamer
 * only once. `known` counts as told from the beginning.
 */
export function createNews<Fact>(known?: Fact): (fact: Fact) => boolean {
  let told = known;
  return (fact) => {
    const isNew = fact !== told;
    told = fact;
    return isNew;
  };
}
