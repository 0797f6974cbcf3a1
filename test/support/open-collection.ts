/** Which scene collection a stand-in for OBS has open: by default, the collection with the service's scenes. */
import type { OpenCollection } from '../../desktop/main/managed-obs/index.ts';

export const openCollection = (collection: Partial<OpenCollection> = {}): OpenCollection => {
  const { left = new AbortController().signal } = collection;
  return { name: 'VeskStream', isHome: true, left, isLeft: async () => left.aborted, ...collection };
};
