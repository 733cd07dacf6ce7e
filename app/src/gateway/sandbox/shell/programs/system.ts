// The programs that change the machine itself: its clock, services, users and network. No path in the line says so.
import type { ProgramTable } from './program.ts'

/** By what their arguments must look like for that. */
const CHANGES: [names: string, change: RegExp][] = [
  ['date', /(?:^| )(?:-s|--set|\d{8,})/],
  ['hwclock', /(?:^| )(?:-[ws]|--set|--systohc|--hctosys)/],
  [
    'systemctl service timedatectl hostnamectl nmcli',
    /(?:^| )(?:(?:\w+-)?(?:re)?start|(?:\w+-)?reload|stop|enable|disable|(?:un)?mask|kill|set-\S+|edit|isolate|up|down|add|delete|modify|(?:dis)?connect)(?: |$)/,
  ],
  ['sysctl', /(?:^| )-[wp]|=/],
  ['crontab', /^(?!.*(?:^| )-l)/],
  ['iptables ip6tables nft ufw', /^(?!.*(?:^| )(?:-\w*[LS]|--list|status|list)).+/],
  ['hostname', /^[^-]/],
  ['mount', /(?:^| )-a|\S \S/],
  ['umount swapon swapoff modprobe insmod rmmod', /^[^-]|^-\w+ /],
  ['useradd userdel usermod groupadd groupdel adduser deluser passwd chpasswd', /^(?!--help)/],
]

export const SYSTEM_PROGRAMS: ProgramTable = Object.fromEntries(
  CHANGES.map(([names, change]) => [
    names,
    ({ args }) => (change.test(args.join(' ')) ? { install: '改动系统本身' } : {}),
  ]),
)
