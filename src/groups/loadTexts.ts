import { addTexts, type Namespaces } from '../foundation/texts/catalogs';
import type { groupErrTexts, groupSecurityTexts, groupTexts } from './texts';

declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    group: typeof groupTexts;
    groupErr: typeof groupErrTexts;
    groupSecurity: typeof groupSecurityTexts;
  }
}

export const fetchTexts = async (): Promise<Namespaces> => {
  const [{ groupTexts: group, groupErrTexts: groupErr, groupSecurityTexts: groupSecurity }] = await Promise.all([
    import('./texts'),
    // A sheet that is there may be used without a connection.
    import('./actions/lateActions'),
  ]);
  return { group, groupErr, groupSecurity };
};

/** Whatever speaks to the user without a sheet needs the texts first. */
export const loadTexts = async (): Promise<void> => addTexts(await fetchTexts());
