// How the version of an agreement is shown. Only two known forms are repeated; the service's other texts are not.

const NUMBERED = /^[vV]\d{1,4}(?:[.-]\d{1,4}){0,3}$/;
const DATED = /^\d{4}-\d{2}-\d{2}$/;

export function agreementVersionLabel(version?: string | null): string {
  if (version && NUMBERED.test(version)) return `版本 ${version}`;
  if (!version || !isCalendarDay(version)) return '当前生效版本';
  const [year, month, day] = version.split('-');
  return `${year} 年 ${Number(month)} 月 ${Number(day)} 日版`;
}

/** `Date` reads 30 February as a day in March, so the day must also read back the same. */
function isCalendarDay(text: string): boolean {
  const day = new Date(`${text}T00:00:00Z`);
  return DATED.test(text) && !Number.isNaN(day.getTime()) && day.toISOString().startsWith(text);
}
