// The service's times, in the computer's time zone.

export function dayText(time: string): string {
  const day = new Date(time);
  return `${day.getFullYear()} 年 ${day.getMonth() + 1} 月 ${day.getDate()} 日`;
}

export function minuteText(time: string): string {
  return `${dayText(time)} ${new Date(time).toTimeString().slice(0, 5)}`;
}
