/**
 * Reads all processes twice, and prints the busiest and the largest ones without command line, path or environment.
 * Counts the processes whose names begin with one of the texts in `$VslInput`.
 */
export const processesScript = String.raw`
$CountedNames = @{}
function Read-Processes {
  $Rows = @{}
  $CountedNames.Clear()
  foreach ($Process in [Diagnostics.Process]::GetProcesses()) {
    try {
      $Name = $Process.ProcessName
      # Services of other accounts tell their name, but not their times.
      foreach ($Prefix in $VslInput) {
        if ($Name.StartsWith($Prefix, [StringComparison]::OrdinalIgnoreCase)) {
          $CountedNames[$Name] = 1 + $CountedNames[$Name]
          break
        }
      }
      $Rows[$Process.Id] = @{
        pid = $Process.Id
        name = $Name
        started = $Process.StartTime.ToUniversalTime()
        cpu = $Process.TotalProcessorTime.TotalSeconds
        memory = $Process.WorkingSet64
        handles = $Process.HandleCount
        threads = $Process.Threads.Count
        read = [Diagnostics.Stopwatch]::GetTimestamp()
      }
    } catch { } finally { $Process.Dispose() }
  }
  return $Rows
}

$Before = Read-Processes
Start-Sleep -Milliseconds 750
$After = Read-Processes

$Eligible = @(foreach ($Row in $After.Values) {
  $Earlier = $Before[$Row.pid]
  if ($null -eq $Earlier -or $Earlier.started -ne $Row.started -or $Row.cpu -lt $Earlier.cpu) { continue }
  $Seconds = ($Row.read - $Earlier.read) / [Diagnostics.Stopwatch]::Frequency
  if ($Seconds -le 0) { continue }
  $Row.percent = 100 * ($Row.cpu - $Earlier.cpu) / $Seconds
  $Row.interval = [Math]::Round($Seconds * 1000)
  $Row.selected = @()
  $Row
})
$Busiest = @($Eligible | Sort-Object @{ Expression = { $_.percent }; Descending = $true }, @{ Expression = { $_.pid } } | Select-Object -First 8)
$Largest = @($Eligible | Sort-Object @{ Expression = { $_.memory }; Descending = $true }, @{ Expression = { $_.pid } } | Select-Object -First 8)
foreach ($Row in $Busiest) { $Row.selected += 'cpu' }
foreach ($Row in $Largest) { $Row.selected += 'memory' }

$Selected = @($Eligible | Where-Object { $_.selected.Count -gt 0 } | Sort-Object { $_.pid } | ForEach-Object {
  $Record = [ordered]@{
    pid = $_.pid
    name = Limit-Text $_.name
    started_at = $_.started.ToString('o')
    cpu_seconds = $_.cpu
    working_set_bytes = $_.memory
    handle_count = $_.handles
    thread_count = $_.threads
    cpu_percent_one_core = $_.percent
    interval_ms = $_.interval
    selected_by = $_.selected
  }
  try {
    $Process = [Diagnostics.Process]::GetProcessById($_.pid)
    if ($Process.StartTime.ToUniversalTime() -eq $_.started) {
      $Version = $Process.MainModule.FileVersionInfo
      if ($null -ne $Version) {
        $Record.product = Limit-Text $Version.ProductName
        $Record.company = Limit-Text $Version.CompanyName
        $Record.file_version = Limit-Text $Version.FileVersion
      }
    }
  } catch { }
  $Record
})

$Interfering = @($CountedNames.Keys | Sort-Object | Select-Object -First 32 | ForEach-Object {
  [ordered]@{ name = Limit-Text $_; count = $CountedNames[$_] }
})
$Status = if ($Eligible.Count -gt 0) { 'present' } else { 'unavailable' }
ConvertTo-Json -Compress -Depth 6 -InputObject ([ordered]@{
  status = $Status
  captured_at = [DateTime]::UtcNow.ToString('o')
  scope = 'top_cpu_and_memory_processes_only'
  cpu_basis = 'one_logical_processor_100_percent'
  coverage = 'queryable_same_start_time_processes_only'
  eligible_count = $Eligible.Count
  before_count = $Before.Count
  after_count = $After.Count
  excluded_count = $After.Count - $Eligible.Count
  limits = @{ cpu = 8; memory = 8; total = 16 }
  processes = $Selected
  network_interfering_processes = $Interfering
  not_collected = @('command_lines', 'paths', 'environment', 'full_process_inventory')
})
`
